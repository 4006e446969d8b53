import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp, type TestSmtp } from '#mail/mailbox/server/testing/smtp.ts';

export type SendMoment = 'connecting' | 'naming the recipient' | 'after the last byte';

/** A mail server that can kill the app at a chosen moment of a send, and knows for whom it took a mail. */
export interface KillingSmtp {
  settings: TestSmtp['settings'];
  /** What the app needs in its environment to trust this server. */
  environment: { NODE_EXTRA_CA_CERTS: string };
  arrived: string[];
  /** Calls `kill` at this moment of the next send; done once it has. */
  killAt(moment: SendMoment, kill: () => unknown): Promise<void>;
}

export async function startKillingSmtp(user: string): Promise<KillingSmtp> {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-killing-'));
  const certificate = join(folder, 'cert.pem');
  writeFileSync(certificate, trustedCertificate().cert);
  const arrived: string[] = [];
  let trap: { moment: SendMoment; spring(): void } | undefined;
  const survives = (moment: SendMoment): boolean => {
    if (trap?.moment !== moment) return true;
    trap.spring();
    trap = undefined;
    return false;
  };
  const smtp = await startSmtp(user, {
    onConnect: (_, done) => done(survives('connecting') ? null : new Error('gone')),
    onRcptTo: (_to, _session, done) => done(survives('naming the recipient') ? null : new Error('gone')),
    async onData(stream, { envelope }, done) {
      // Whoever is gone before the end has sent nothing.
      if (!(await buffer(stream).catch(() => null))) return;
      arrived.push(envelope.rcptTo[0]!.address);
      survives('after the last byte');
      done();
    },
  });
  onTestFinished(async () => {
    await smtp.close();
    rmSync(folder, { recursive: true });
  });
  const killAt = (moment: SendMoment, kill: () => unknown): Promise<void> =>
    new Promise((done) => {
      trap = { moment, spring: () => done(void kill()) };
    });
  return { settings: smtp.settings, environment: { NODE_EXTRA_CA_CERTS: certificate }, arrived, killAt };
}
