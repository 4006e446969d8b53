import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { ServerFeature } from '#core/server/feature.ts';
import type { Settings } from '#core/server/start.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { startSmtp, type TestSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import type { Cloud, CloudService } from './cloud.ts';
import { services as allServices } from './services.ts';
import { startCloud, type CloudSettings } from './start.ts';

export interface WorldPlan {
  /** Settings of single services. */
  more?: CloudSettings['more'];
  services?: CloudService[];
  /** Settings of the installs. */
  install?: Partial<Settings>;
}

/** The cloud, an SMTP server that takes its mail and the users', and an install for each person. */
export interface World<People extends readonly string[] = string[]> extends AsyncDisposable {
  cloud: Cloud;
  smtp: TestSmtp;
  installs: { [At in keyof People]: TestApp };
  /** Asks the cloud as anyone could. */
  post<Answer = Record<string, unknown>>(path: string, sent: object): Promise<Answer>;
  /** Starts the cloud again on its file, at its address; `meanwhile` runs while it is away. */
  restartCloud(meanwhile?: () => unknown): Promise<void>;
}

/**
 * `await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example'])`: each install is verified
 * for its address, and can send mail.
 */
export async function startWorld<const People extends readonly string[]>(
  features: ServerFeature[],
  people: People,
  { more, services = allServices, install: given }: WorldPlan = {},
): Promise<World<People>> {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-cloud-'));
  const smtp = await startSmtp();
  const settings = { file: join(folder, 'cloud.db'), smtp: `smtps://cloud:right@127.0.0.1:${smtp.settings.smtpPort}`, more };
  const cloud = await startCloud(services, { ...settings, port: 0 });

  const hasIdentity = features.some(({ services: own = [] }) => own.some(({ service }) => service === installIdentity));

  async function install(email: string): Promise<TestApp> {
    const app = await startTestApp(features, { cloud: cloud.address, ...given });
    const [name = ''] = email.split('@');
    // A test of the cloud alone needs no features, only callers.
    const installId = hasIdentity ? await app.use(installIdentity)._ensureInstallId() : `install-${name}`;
    const own = { userEmail: email, gmailEmail: email, userName: name.replace(/^./, (first) => first.toUpperCase()) };
    await app.saveConfig({ ...smtp.settings, ...own, installId, appToken: cloud.callers.issue({ email, installId }) });
    return app;
  }

  const installs = await Promise.all(people.map(install));
  const world: World<People> = {
    cloud,
    smtp,
    installs: installs as World<People>['installs'],
    post: async <Answer>(path: string, sent: object) =>
      (await fetch(cloud.address + path, { method: 'POST', body: JSON.stringify(sent) })).json() as Answer,
    async restartCloud(meanwhile) {
      await world.cloud.close();
      // In one process, a client must get its turn to see that the connections it kept are closed.
      for (let turns = 0; turns < 3; turns += 1) await nextTurn();
      try {
        await meanwhile?.();
      } finally {
        const port = Number(new URL(cloud.address).port);
        await untilFree(port);
        world.cloud = await startCloud(services, { ...settings, port });
      }
    },
    async [Symbol.asyncDispose]() {
      await Promise.all(installs.map((app) => app.close()));
      await world.cloud.close();
      await smtp.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return world;
}

/** Another test, or a connection of one, may be given a port that was let go for a moment. */
async function untilFree(port: number): Promise<void> {
  for (const end = Date.now() + 30_000; Date.now() < end; await sleep(50)) {
    const probe = createServer().listen(port, '127.0.0.1');
    const isFree = await once(probe, 'listening').then(
      () => true,
      () => false,
    );
    if (isFree) return void (await new Promise((closed) => probe.close(closed)));
  }
}
