// Opens the app on an invented business: `npm run demo`. The cloud runs beside it, and all mail that either sends lands in
// a folder, so that whatever goes to people outside can be tried without an account.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { cloudPaths } from '#core/shared/addresses.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { services } from '../services/cloud/services.ts';
import { startCloud } from '../services/cloud/start.ts';
import { buildApp, serverBundle } from './build-server.ts';
import { runServer } from './run-server.ts';
import { sizeFor } from './sample-book/book.ts';
import { publishZones } from './sample-book/live-zones.ts';
import { writeBook } from './sample-book/write.ts';

const dataDir = resolve('demo');
const outbox = join(dataDir, 'Outgoing mail');
const isNew = !existsSync(dataDir);
if (isNew) console.log('Writing the sample book, and building the app where it has changed: up to a minute, the first time…');
if (isNew) await writeBook(dataDir, sizeFor(60));
mkdirSync(outbox, { recursive: true });

const smtp = await startSmtp(undefined, {
  async onData(stream, { envelope }, done) {
    const source = await buffer(stream).catch(() => null);
    if (!source) return;
    const to = envelope.rcptTo.map(({ address }) => address).join(', ');
    const name = `${new Date().toISOString().replace(/[:.]/g, '-')} ${to.replace(/[^\w.@, -]/g, '_').slice(0, 80)}.eml`;
    writeFileSync(join(outbox, name), source);
    console.log(`[mail] to ${to}: ${join('demo', 'Outgoing mail', name)}`);
    done(null);
  },
});
await buildApp();
const cloud = await startCloud(services, {
  file: join(dataDir, 'cloud', 'cloud.db'),
  port: Number(process.env['ZOVIRA_CLOUD_PORT'] ?? 3200),
  smtp: `smtps://cloud:right@localhost:${smtp.settings.smtpPort}`,
});
writeFileSync(join(dataDir, 'cloud', 'mail.pem'), trustedCertificate().cert);
const environment = { ZOVIRA_CLOUD: cloud.address, NODE_EXTRA_CA_CERTS: join(dataDir, 'cloud', 'mail.pem') };

// The app is made known to the cloud before its first window opens.
const server = await runServer({ dataDir, script: serverBundle, environment });
const send = async ({ method, path }: { method: string; path: string }, sent?: object): Promise<Record<string, string>> =>
  (await (
    await fetch(server.address + path, { method, headers: { 'x-zv-key': server.key }, ...(sent && { body: JSON.stringify(sent) }) })
  ).json()) as Record<string, string>;
// This cloud has no key for an AI.
const aiLacking = { url: cloud.address + cloudPaths.aiProxyUrl, at: new Date().toISOString() };
const { installId = '', userEmail: email = '' } = await send(readConfig);
await send(writeConfig, { ...smtp.settings, gmailEmail: email, appToken: cloud.callers.issue({ email, installId }), aiLacking });
if (isNew) {
  await send(installPack, { id: 'real_estate', sample: true });
  await publishZones(cloud, email, send);
}
await server.stop();

Object.assign(process.env, environment, { ZOVIRA_DATA_DIR: dataDir });
await import('./start.ts');
process.exit();
