// Runs the page's tests: node test.mjs
// They are built first, since Node 18 reads no TypeScript.
import { build } from "esbuild";
import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const here = fileURLToPath(new URL(".", import.meta.url));
const built = mkdtempSync(join(tmpdir(), "page-tests-"));
try {
    const found = readdirSync(join(here, "src"), { recursive: true });
    await build({
        absWorkingDir: here,
        entryPoints: found.filter((name) => /_test\.tsx?$/.test(name)).map((name) => join("src", name)),
        outdir: built,
        outExtension: { ".js": ".mjs" },
        bundle: true,
        platform: "node",
        format: "esm",
        sourcemap: "inline",
        define: { DASHBOARD_ORIGINS: "[]", HAS_MUSE_AI: "false" },
        loader: { ".svg": "file" },
        jsx: "automatic",
        jsxImportSource: "preact",
        logLevel: "warning",
    });
    const tests = readdirSync(built, { recursive: true }).filter((name) => name.endsWith(".mjs"));
    const run = spawnSync(process.execPath, ["--enable-source-maps", "--test", ...tests.map((name) => join(built, name))], { stdio: "inherit" });
    process.exitCode = run.status ?? 1;
} finally {
    rmSync(built, { recursive: true, force: true });
}
