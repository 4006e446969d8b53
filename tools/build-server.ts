import { dirname, join, relative } from 'node:path';
import { build, type Plugin } from 'vite';
import { buildPage, isFresh, root } from './build-page.ts';

/** The server as one bundle, which starts in half the time of its sources. Installed packages stay where they are. */
export const serverBundle: string = join(root, 'bundle/server-entry.js');

const sources = ['app/**/{server,shared}/**', 'app/*.ts', 'tools/build-server.ts', 'package.json'];
/** How a module names the script of a worker thread or of a child process. */
const ownScript = /new URL\(\s*['"](\.[^'"]+\.ts)['"],\s*import\.meta\.url,?\s*\)/g;

/** Builds each such script beside the bundle, and points its address there. */
const scripts: Plugin = {
  name: 'scripts of threads',
  enforce: 'pre',
  transform(code, file) {
    const pointed = code.replace(ownScript, (whole: string, path: string) => {
      const id = join(dirname(file), path);
      const fileName = relative(join(root, 'app'), id).replace(/[\\/]/g, '-').replace(/ts$/, 'js');
      this.emitFile({ type: 'chunk', id, fileName });
      return `new URL('./${fileName}', import.meta.url)${whole.replace(/[^\n]/g, '')}`;
    });
    // Every line stays where it was, so the source map holds.
    return pointed === code ? null : { code: pointed, map: null };
  },
};

/** Builds the bundle, unless nothing has changed since the last time. `entry` may be another script that starts the server. */
export async function buildServer(entry = 'app/server-entry.ts', bundle: string = serverBundle): Promise<void> {
  if (isFresh(bundle, [...sources, `${dirname(entry)}/*.ts`])) return;
  await build({
    root,
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    plugins: [scripts],
    ssr: { external: true },
    build: {
      ssr: entry,
      outDir: dirname(bundle),
      target: 'node24',
      sourcemap: true,
      rolldownOptions: { output: { chunkFileNames: '[name]-[hash].js' } },
    },
  });
}

export async function buildApp(): Promise<void> {
  await Promise.all([buildPage(), buildServer()]);
}
