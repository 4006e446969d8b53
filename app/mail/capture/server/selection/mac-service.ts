/** The item "Add to zovira" in the Services menu of macOS: a small workflow that hands the highlighted text to this server. */
import { existsSync } from 'node:fs';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { mintedKey } from '#core/server/config/minted.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { refuse } from '#core/server/reply.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { installService, serviceCapture } from '../../shared/selection.ts';

const name = 'Add to zovira';
const settingsOf = ({ dataDir }: App): string => join(dataDir, 'capture-service.curl');

/** The address and the key stand in a file that only the user can read: what stands on a command line, every program sees. */
async function writeSettings(app: App): Promise<boolean> {
  const key = await mintedKey(app.config, 'captureToken', 24);
  if (!key) return false;
  const lines = [
    `url = "http://127.0.0.1:${app.port}${serviceCapture.path}"`,
    `header = "x-zv-capture: ${key}"`,
    'header = "content-type: text/plain; charset=utf-8"',
    'data-binary = "@-"',
    'max-time = 10',
    'silent',
  ];
  await writeFile(settingsOf(app), `${lines.join('\n')}\n`, { mode: 0o600 });
  await chmod(settingsOf(app), 0o600);
  return true;
}

/** In single quotes nothing means anything to the shell. */
const quoted = (path: string): string => `'${path.replaceAll("'", String.raw`'\''`)}'`;

function plist(body: string): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>${body}</dict></plist>
`;
}

const info = plist(`<key>NSServices</key><array><dict>
  <key>NSMenuItem</key><dict><key>default</key><string>${name}</string></dict>
  <key>NSMessage</key><string>runWorkflowAsService</string>
  <key>NSSendTypes</key><array><string>public.utf8-plain-text</string></array>
</dict></array>`);

/** One action, which gives the text to the command as its input. */
function workflow(command: string): string {
  const text = '<key>Types</key><array><string>com.apple.cocoa.string</string></array>';
  return plist(`<key>AMApplicationVersion</key><string>2.10</string><key>AMDocumentVersion</key><string>2</string>
<key>actions</key><array><dict><key>action</key><dict>
  <key>AMAccepts</key><dict><key>Container</key><string>List</string><key>Optional</key><true/>${text}</dict>
  <key>AMProvides</key><dict><key>Container</key><string>List</string>${text}</dict>
  <key>ActionBundlePath</key><string>/System/Library/Automator/Run Shell Script.action</string>
  <key>ActionName</key><string>Run Shell Script</string>
  <key>ActionParameters</key><dict>
    <key>COMMAND_STRING</key><string>${xmlText(command)}</string>
    <key>CheckedForUserDefaultShell</key><true/>
    <key>inputMethod</key><integer>0</integer>
    <key>shell</key><string>/bin/sh</string>
    <key>source</key><string></string>
  </dict>
  <key>BundleIdentifier</key><string>com.apple.RunShellScript</string>
  <key>Class Name</key><string>RunShellScriptAction</string>
</dict></dict></array>
<key>connectors</key><dict/>
<key>workflowMetaData</key><dict>
  <key>serviceInputTypeIdentifier</key><string>com.apple.Automator.text</string>
  <key>serviceOutputTypeIdentifier</key><string>com.apple.Automator.nothing</string>
  <key>serviceProcessesInput</key><integer>0</integer>
  <key>workflowTypeIdentifier</key><string>com.apple.Automator.servicesMenu</string>
</dict>`);
}

/** Puts the item into the menu; gives why that failed, or nothing. */
export async function installMacService(app: App, platform: string = process.platform): Promise<string> {
  if (platform !== 'darwin')
    return 'The Services menu is a part of macOS. Here, copy a text and come back to zovira: it offers to file it.';
  if (!(await writeSettings(app))) return 'Unlock zovira first, then try again.';
  const folder = join(homeFolder(app), 'Library/Services', `${name}.workflow`, 'Contents');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'Info.plist'), info);
  await writeFile(join(folder, 'document.wflow'), workflow(`/usr/bin/curl --config ${quoted(settingsOf(app))}`));
  return '';
}

/** The server may listen on another port than when the item was installed. */
export async function refreshMacService(app: App): Promise<void> {
  if (existsSync(settingsOf(app))) await writeSettings(app);
}

export const answerInstall: Answered = answer(installService, {}, async (_, app) => {
  const why = await installMacService(app);
  return why ? refuse(200, why) : { ok: true };
});
