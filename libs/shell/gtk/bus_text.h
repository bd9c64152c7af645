// Makes outside text, such as a node's name, fit for a panel or a notification daemon. The bus takes only
// UTF-8 without NUL, and a menu wider than the largest X window ends the panel.
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// One line of valid UTF-8. Control characters become spaces; a text of more characters than `longest` loses its middle.
std::string display_line(std::string_view text, long longest = 100);

// A line for a menu item, where "_" would mark the access key. GNOME takes only the first one for that, and shows two
// where other panels show one.
std::string menu_label(std::string_view text, bool for_gnome = false);

// Such a line for each line of a tooltip or a notification's body, which are markup.
std::string markup_lines(std::string_view text, long longest = 100);

}  // namespace tolmo
