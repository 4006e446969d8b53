import {
  app,
  dialog,
  globalShortcut,
  Menu,
  nativeImage,
  Notification,
  Tray,
  type MenuItemConstructorOptions,
  type NativeImage,
} from 'electron';
import type { MenuItem, Notice, Platform, TrayPlan } from '../platform.ts';

/** What stands around the windows: tray, menu, shortcuts, notices and questions. */
export const desk: Pick<Platform, 'showTray' | 'showMenu' | 'registerShortcut' | 'notify' | 'ask' | 'showInDock' | 'bringForward'> = {
  showTray,
  showMenu: (items) => Menu.setApplicationMenu(menuOf(items)),
  registerShortcut: (keys, pressed) => globalShortcut.register(keys, pressed),
  notify,
  async ask({ buttons = ['OK'], kind, wayOut = buttons.length - 1, ...question }) {
    const { response } = await dialog.showMessageBox({
      ...question,
      type: kind,
      buttons,
      defaultId: 0,
      cancelId: wayOut,
      noLink: true,
    });
    return response;
  },
  showInDock: (shown) => void (shown ? app.dock?.show() : app.dock?.hide()),
  // Elsewhere this would raise the app's first window, whichever was meant.
  bringForward: () => void (process.platform === 'darwin' && app.focus({ steal: true })),
};

// Electron lets go of a tray or a notice that nobody holds.
let tray: Tray | undefined;
const shown = new Set<Notification>();

function menuOf(items: MenuItem[]): Menu {
  return Menu.buildFromTemplate(items as MenuItemConstructorOptions[]);
}

/** The first of the files that holds a picture, at the size of a menu bar or a tray. */
function _trayIcon(files: string[]): NativeImage {
  const size = process.platform === 'darwin' ? 18 : 32;
  const found = files.map((file) => nativeImage.createFromPath(file)).find((image) => !image.isEmpty()) ?? nativeImage.createEmpty();
  const image = found.getSize().width > size ? found.resize({ width: size, height: size }) : found;
  image.setTemplateImage(process.platform === 'darwin');
  return image;
}

function showTray({ icons, tooltip, menu }: TrayPlan): boolean {
  const image = _trayIcon(icons);
  const own = new Tray(image);
  tray = own;
  own.setToolTip(tooltip);
  const open = async (): Promise<void> => {
    const built = menuOf(await menu());
    // Linux opens the menu by itself, and only one that it was given before.
    if (process.platform === 'linux') own.setContextMenu(built);
    else own.popUpContextMenu(built);
  };
  own.on('click', () => void open());
  own.on('right-click', () => void open());
  if (process.platform === 'linux') void open();
  return !image.isEmpty() && !tray.isDestroyed();
}

function notify({ pressed = () => {}, button, closeButton, ...notice }: Notice): boolean {
  if (!Notification.isSupported()) return false;
  const own = new Notification({
    ...notice,
    ...(button && { actions: [{ type: 'button', text: button }] }),
    ...(closeButton && { closeButtonText: closeButton }),
  });
  own.on('click', pressed);
  own.on('action', pressed);
  own.once('close', () => shown.delete(own));
  shown.add(own);
  own.show();
  return true;
}
