// Builds the installable packages: `npm run dist`, for this system, or `npm run dist -- --mac --win --linux`.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { buildApp } from '../../../tools/build-server.ts';
import { main as checkElectron } from './shell-current.ts';
import { buildTree, root } from './tree.ts';

// The feed that installed apps ask for newer versions; a package built without it never updates itself.
const { ZOVIRA_UPDATES: url, ZOVIRA_CLOUD: cloud } = process.env;
const feed = url ? ['--config.publish.provider=generic', `--config.publish.url=${url}`] : [];
// Nobody sets a variable for an app that they open from its icon, so the package knows its cloud.
const known = cloud ? [`--config.extraMetadata.cloud=${cloud}`] : [];

const verdict = await checkElectron();
if (verdict) process.exit(verdict);
await buildApp();
await buildTree();
const config = join(import.meta.dirname, 'electron-builder.json');
// Fetched when it is needed: its 260 packages would slow every other install.
const builder = ['exec', '--yes', 'electron-builder@26', '--'];
const built = spawnSync('npm', [...builder, '--config', config, '--publish', 'never', ...feed, ...known, ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
  // Windows starts programs of packages through a script.
  shell: process.platform === 'win32',
});
if (built.error) console.error(`electron-builder does not run: ${built.error.message}`);
process.exitCode = built.status ?? 1;
