import { fileURLToPath } from 'node:url';
import { app, clipboard, dialog, ipcMain, Menu, screen, session as sessions, shell, type WebContents } from 'electron';
import type { Platform, ShellWindow } from '../platform.ts';
import { messageOf } from '../shell.ts';
import { startChild } from './child.ts';
import { itemsFor } from './context-menu.ts';
import { desk } from './desk.ts';
import { fingerprints } from './fingerprints.ts';
import { allWindows, windowOf } from './known.ts';
import { isPrinter, print } from './print.ts';
import { makeQuitting } from './quit.ts';
import { screenOf } from './screen.ts';
import { makeSession, rulesFor } from './session.ts';
import { makeUpdater } from './updater.ts';
import { joinWindow, openWindow, optionsFor } from './window.ts';

/** The shell's platform on Electron. Called before Electron is ready, which settles where its files go. */
export async function makeElectron(dataDir: string): Promise<Platform> {
  app.setPath('userData', dataDir);
  // The packages' own name: Windows shows notices only of an app that it finds under it.
  app.setAppUserModelId('com.quorvel.zovira');
  const onOpen = hearOpenings();
  const { hasBegun, quitInto, ...quitting } = makeQuitting(app);
  app.on('web-contents-created', (_, contents) => governPage(contents, hasBegun));
  await app.whenReady();
  const updater = app.isPackaged
    ? await makeUpdater(quitInto).catch((error: unknown) => console.error(`[updater] ${messageOf(error)}`))
    : undefined;

  const session = makeSession(sessions.defaultSession);
  const own = new WeakMap([[sessions.defaultSession, session]]);
  const watchers: ((window: ShellWindow) => void)[] = [];
  app.on('browser-window-created', (_, window) => {
    if (isPrinter(window)) return;
    const joined = joinWindow(window, own.get(window.webContents.session) ?? session);
    for (const tell of watchers) tell(joined);
  });
  return {
    ...desk,
    fingerprints: fingerprints(),
    screen: screenOf(process.platform),
    os: process.platform,
    version: app.getVersion(),
    dataDir,
    session,
    ...(updater && { updater }),
    open: openWindow,
    windows: allWindows,
    onWindow: (listener) => void watchers.push(listener),
    privateSession(name) {
      const web = sessions.fromPartition(name);
      const made = makeSession(web);
      own.set(web, made);
      return made;
    },
    answer(message, work) {
      ipcMain.handle(message, ({ sender, senderFrame }, argument) => {
        const window = windowOf(sender);
        return window && senderFrame && senderFrame === sender.mainFrame ? work({ window, address: senderFrame.url }, argument) : undefined;
      });
    },
    workAreas: () => screen.getAllDisplays().map((display) => display.workArea),
    startChild,
    openOutside: (address) => void (address.startsWith('file:') ? shell.openPath(fileURLToPath(address)) : shell.openExternal(address)),
    print,
    onOpen,
    ...quitting,
  };
}

/** Every page of the app passes here, whatever opened it. */
function governPage(contents: WebContents, isQuitting: () => boolean): void {
  contents.setWindowOpenHandler(({ url: address, frameName }) => {
    const from = windowOf(contents);
    const look = from && rulesFor(contents)?.open({ address, frameName, from });
    return look ? { action: 'allow', overrideBrowserWindowOptions: optionsFor(look) } : { action: 'deny' };
  });
  const decide = (event: { url: string; isMainFrame: boolean; preventDefault(): void }): void => {
    const window = windowOf(contents);
    if (event.isMainFrame && (!window || !rulesFor(contents)?.mayLoad(window, event.url))) event.preventDefault();
  };
  contents.on('will-navigate', decide);
  contents.on('will-redirect', decide);
  contents.on('context-menu', (_, pressed) => {
    const items = itemsFor(pressed, contents, (text) => clipboard.writeText(text));
    if (items.length) Menu.buildFromTemplate(items).popup();
  });
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.on('will-prevent-unload', (event) => {
    const question = {
      message: 'Leave this page?',
      detail: 'What you changed on it may not be saved.',
      buttons: ['Leave', 'Stay'],
      defaultId: 1,
      cancelId: 1,
    };
    // The page's own wish to stay is what gets prevented here. An app that quits has asked by now, or asks nobody.
    if (isQuitting() || dialog.showMessageBoxSync(question) === 0) event.preventDefault();
  });
}

/** Links and files may come before anyone listens: they often are what starts the app. */
function hearOpenings(): Platform['onOpen'] {
  const early: string[] = [];
  let tell = (what?: string): void => void (what && early.push(what));
  const hear = (event: { preventDefault(): void }, what: string): void => {
    event.preventDefault();
    tell(what);
  };
  app.on('open-url', hear);
  app.on('open-file', hear);
  app.on('activate', () => tell());
  return (listener) => {
    tell = listener;
    early.splice(0).forEach(listener);
  };
}
