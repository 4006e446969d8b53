// Runs the product's own services: `npm run cloud`. Its settings are the variables that begin with ZOVIRA_CLOUD_.
import { buildPage } from '../../tools/build-page.ts';
import { services } from './services.ts';
import { startCloud } from './start.ts';

const prefix = 'ZOVIRA_CLOUD_';
const more = Object.fromEntries(
  Object.entries(process.env).flatMap(([name, value]) => (name.startsWith(prefix) ? [[name.slice(prefix.length), value]] : [])),
);
const { FILE: file = 'data/cloud/cloud.db', PORT: port = '3200', HOST: host, ADDRESS: address, SMTP: smtp, FROM: from } = more;

await buildPage();
const cloud = await startCloud(services, { file, port: Number(port), host, address, smtp, from, more }).catch(
  (error: { code?: string }) => {
    if (error.code !== 'EADDRINUSE') throw error;
    console.error(`Port ${port} is taken, perhaps by another cloud such as that of the demo. ZOVIRA_CLOUD_PORT names another one.`);
    process.exit(1);
  },
);
cloud.log(`[cloud] ${cloud.address}`);

let ending: Promise<void> | undefined;
// A second signal, which npm passes on beside the system's own, must not cut off the answers that the first one waits for.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => (ending ??= cloud.close()));
