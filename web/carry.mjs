// Makes a built page part of the program: node carry.mjs FOLDER FILE.cpp
// Each file is compressed beside itself and linked in from there; web/page_files.cpp finds it.
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { extname, resolve } from "node:path";
import { gzipSync } from "node:zlib";

const [folder, target] = process.argv.slice(2).map((path) => resolve(path));
const types = {
    ".css": "text/css",
    ".html": "text/html",
    ".js": "text/javascript",
    ".png": "image/png",
    ".svg": "image/svg+xml",
    ".woff2": "font/woff2",
};

const files = readdirSync(folder).filter((name) => !name.endsWith(".gz")).map((name, number) => {
    const type = types[extname(name)];
    if (!type) throw new Error(`${name}: say in carry.mjs what type of file this is`);
    const content = readFileSync(`${folder}/${name}`);
    writeFileSync(`${folder}/${name}.gz`, gzipSync(content, { level: 9 }));
    return { name, type, size: content.length, symbol: `page_file_${number}` };
});

writeFileSync(target, `#include "web/page_files.h"

asm(R"(
.pushsection .rodata
${files.map(({ name, symbol }) => `${symbol}: .incbin "${folder}/${name}.gz"\n${symbol}_end:`).join("\n")}
.popsection
)");

// Hidden: through the global offset table, all would have the same address on ARM.
extern "C" {
${files.map(({ symbol }) => `[[gnu::visibility("hidden")]] extern char const ${symbol}[], ${symbol}_end[];`).join("\n")}
}

namespace tolmo {

std::span<CarriedFile const> carried_files() {
    static CarriedFile const files[] = {
${files.map(({ name, type, size, symbol }) => `        {"/${name}", "${type}", ${size}, {${symbol}, ${symbol}_end}},`).join("\n")}
    };
    return files;
}

}  // namespace tolmo
`);
