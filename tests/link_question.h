// The question that a link brings up, as the page answers it:
//
//     program.shell("open-link", {{"url", "brask://install?url=…"}});
//     answer_link(program, true);
#pragma once

#include <gtest/gtest.h>

#include "tests/driven_program.h"
#include "tests/support/eventually.h"

namespace tolmo {

// Waits for the question and returns it.
inline Value answer_link(DrivenProgram& program, bool import) {
    Value question;
    EXPECT_TRUE(eventually([&] {
        question = program.ask({{"cmd", "get_link_question"}})["ok"];
        return question.mapping() != nullptr;
    }));
    program.call("answer_link_question", {{"id", question["id"]}, {"import", import}});
    return question;
}

}  // namespace tolmo
