// Builds the template folders as they lie beside the programs, or the programs that test and measure them.
//
//   node build.mjs pages|tests OUTPUT
//
// A front end is a folder with index.html, main.tsx and perhaps assets/.
import { build } from "esbuild";
import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const templateFolders = { webmail: "webmail/default", admin: "remoteadmin" };
const here = path.dirname(fileURLToPath(import.meta.url));

async function buildFrontEnd(source, target) {
    const main = path.join(source, "main.tsx");
    const { metafile } = await build({
        entryPoints: [main],
        absWorkingDir: here,
        outdir: path.join(target, "assets"),
        // A name changes with the content, so no browser mixes two versions.
        entryNames: "[name]-[hash]",
        chunkNames: "[name]-[hash]",
        bundle: true,
        splitting: true,
        minify: true,
        metafile: true,
        format: "esm",
        target: ["chrome110", "firefox115", "safari16"],
        logLevel: "warning",
    });
    const address = (file) => `/assets/${path.basename(file)}`;
    const [script, { cssBundle, imports }] = Object.entries(metafile.outputs).find(
        ([, output]) => output.entryPoint && path.resolve(here, output.entryPoint) === main,
    );
    const tags = [
        `<link rel="stylesheet" href="${address(cssBundle)}" />`,
        `<script type="module" src="${address(script)}"></script>`,
        ...imports
            .filter(({ kind }) => kind === "import-statement")
            .map((chunk) => `<link rel="modulepreload" href="${address(chunk.path)}" />`),
    ];
    const page = fs.readFileSync(path.join(source, "index.html"), "utf8");
    fs.writeFileSync(path.join(target, "index.html"), page.replace("<!-- bundle -->", tags.join("\n        ")));
    for (const assets of [path.join(here, "common/assets"), path.join(source, "assets")]) {
        if (fs.existsSync(assets)) fs.cpSync(assets, path.join(target, "assets"), { recursive: true });
    }
}

async function buildPages(output) {
    for (const [name, folder] of Object.entries(templateFolders)) {
        const source = path.join(here, name);
        if (fs.existsSync(path.join(source, "main.tsx"))) await buildFrontEnd(source, path.join(output, folder));
    }
}

async function buildTests(output) {
    await build({
        entryPoints: ["tests/**/*_test.ts", "tests/**/*_bench.ts"],
        absWorkingDir: here,
        outdir: output,
        entryNames: "[name]",
        outExtension: { ".js": ".cjs" },
        bundle: true,
        platform: "node",
        packages: "external",
        sourcemap: "inline",
        define: { WEB_FOLDER: JSON.stringify(here) },
        banner: { js: `module.paths.push(${JSON.stringify(path.join(here, "node_modules"))});` },
        logLevel: "warning",
        logOverride: { "empty-glob": "silent" },
    });
}

const [what, output] = process.argv.slice(2);
const builder = { pages: buildPages, tests: buildTests }[what];
if (!builder || !output) throw new Error("Usage: node build.mjs pages|tests OUTPUT");
await builder(path.resolve(output));
