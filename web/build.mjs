// Builds the page: node build.mjs [FOLDER]
// DASHBOARD_ORIGINS names the dashboards that the page offers, with blanks between them. Without a MUSE_AI_ORIGIN,
// it doesn't offer to check that service.
import { build } from "esbuild";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { join, resolve } from "node:path";

const here = fileURLToPath(new URL(".", import.meta.url));
const folder = resolve(process.argv[2] ?? join(here, "dist"));

await rm(folder, { recursive: true, force: true });
await mkdir(folder, { recursive: true });
await build({
    absWorkingDir: here,
    entryPoints: { page: "src/main.tsx" },
    outdir: folder,
    bundle: true,
    minify: true,
    charset: "utf8",  // escapes would double the size of most languages
    format: "esm",
    splitting: true,  // what is loaded with import() only when it's needed
    target: "safari17",
    loader: { ".svg": "file" },
    jsx: "automatic",
    jsxImportSource: "preact",
    define: {
        DASHBOARD_ORIGINS: JSON.stringify(process.env.DASHBOARD_ORIGINS?.split(" ").filter(Boolean) ?? []),
        HAS_MUSE_AI: String(Boolean(process.env.MUSE_AI_ORIGIN)),
    },
    logLevel: "warning",
});
await copyFile(join(here, "index.html"), join(folder, "index.html"));
await copyFile(join(here, "../icons/128x128.png"), join(folder, "icon.png"));
