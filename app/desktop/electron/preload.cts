// A sandboxed preload can load nothing of the app's own, so what it is to offer comes with its arguments.
const { contextBridge, ipcRenderer } = require('electron') as typeof import('electron');
const flag = '--zv-bridge=';
const pairs =
  process.argv
    .find((argument) => argument.startsWith(flag))
    ?.slice(flag.length)
    .split(',') ?? [];
for (const pair of pairs) {
  const [name = '', message = ''] = pair.split('=');
  contextBridge.exposeInMainWorld(name, (argument?: unknown) => ipcRenderer.invoke(message, argument));
}
