// A sandboxed preload can load nothing of the app's own, so what it is to offer comes with its arguments.
const { contextBridge, ipcRenderer, webUtils } = require('electron') as typeof import('electron');
const flag = '--zv-bridge=';
const pairs =
  process.argv
    .find((argument) => argument.startsWith(flag))
    ?.slice(flag.length)
    .split(',') ?? [];
/** A name with a dot is a method of the object before it. */
const objects: Record<string, Record<string, unknown>> = {};
for (const pair of pairs) {
  const [name = '', message = ''] = pair.split('=');
  const ask = (argument?: unknown): Promise<unknown> => ipcRenderer.invoke(message, argument);
  const [owner = '', method] = name.split('.');
  if (method) (objects[owner] ??= {})[method] = ask;
  else contextBridge.exposeInMainWorld(name, ask);
}
for (const [name, methods] of Object.entries(objects)) contextBridge.exposeInMainWorld(name, methods);
contextBridge.exposeInMainWorld('zvPathForFile', (file: Parameters<typeof webUtils.getPathForFile>[0]) => webUtils.getPathForFile(file));
