// Runs the product's own services: `npm run cloud`. Its settings are the variables that begin with ZOVIRA_CLOUD_.
import { troubleOf } from '#core/server/trouble.ts';
import { buildPage } from '../../tools/build-page.ts';
import { services } from './services.ts';
import { startCloud } from './start.ts';

const prefix = 'ZOVIRA_CLOUD_';
const more = Object.fromEntries(
  Object.entries(process.env).flatMap(([name, value]) => (name.startsWith(prefix) ? [[name.slice(prefix.length), value]] : [])),
);
const { FILE: file = 'data/cloud/cloud.db', PORT: port = '3200', HOST: host, ADDRESS: address, SMTP: smtp, FROM: from } = more;

/** In a sentence, for whoever reads the log at night. */
function whyNotStarted(error: unknown): string | undefined {
  if ((error as { code?: string }).code === 'EADDRINUSE')
    return `Port ${port} is taken, perhaps by another cloud such as that of the demo. ZOVIRA_CLOUD_PORT names another one.`;
  return troubleOf(error, `The cloud can’t use ${file}`);
}

if (address && !/^https?:\/\/[^/]/i.test(address)) {
  console.error(`ZOVIRA_CLOUD_ADDRESS stands in every link, so it begins with https://, as in https://${address}.`);
  process.exit(1);
}
await buildPage();
const cloud = await startCloud(services, { file, port: Number(port), host, address, smtp, from, more }).catch((error: unknown) => {
  console.error(whyNotStarted(error) ?? error);
  process.exit(1);
});
cloud.log(`[cloud] ${cloud.address}`);

let ending: Promise<void> | undefined;
// A second signal, which npm passes on beside the system's own, must not cut off the answers that the first one waits for.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => (ending ??= cloud.close()));
