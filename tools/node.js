// Runs a TypeScript file on the Node that the project brings: `node tools/node.js FILE …`. Older versions of npm install
// that Node without its link, so this file may run on the machine's own, which can't read TypeScript, and makes the link.
import { spawn } from 'node:child_process';
import { linkSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

function linkOwnNode() {
  const modules = join(import.meta.dirname, '../node_modules');
  const name = process.platform === 'win32' ? 'node.exe' : 'node';
  const [brought] = readdirSync(modules).filter((folder) => /^node-(bin-)?(linux|darwin|win)-/.test(folder));
  if (!brought) throw new Error('The project’s own Node is missing: run "npm install" first.');
  const [own, link] = [join(modules, brought, 'bin', name), join(modules, '.bin', name)];
  // Programs that run on it start others by its path, which must not go from under them.
  if (statSync(link, { throwIfNoEntry: false })?.ino === statSync(own).ino) return link;
  rmSync(link, { force: true });
  linkSync(own, link);
  return link;
}

if (process.features.typescript) {
  process.argv.splice(1, 2, resolve(process.argv[2]));
  await import(pathToFileURL(process.argv[1]).href);
} else {
  const own = spawn(linkOwnNode(), process.argv.slice(2), { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => own.kill(signal));
  own.on('exit', (code) => process.exit(code ?? 1));
}
