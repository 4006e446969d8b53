import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { SMTPServer, type SMTPServerOptions } from 'smtp-server';
import type { Config } from '#core/shared/config.ts';
import { trustedCertificate } from './certificate.ts';

/** What a mail server took, and who it goes to. */
export interface Delivery {
  from: string;
  to: string[];
  source: Buffer;
}

/** A real SMTP server; the password is `right`, and it knows nobody whose address begins with `nobody`. */
export interface TestSmtp {
  /** The settings that let the app send through it. */
  settings: Config;
  deliveries: Delivery[];
  /** Every password that was shown to it. */
  passwords: string[];
  close(): Promise<void>;
}

const refusal = (responseCode: number, text: string): Error => Object.assign(new Error(text), { responseCode });

export async function startSmtp(email = 'me@quill.example', options: SMTPServerOptions = {}): Promise<TestSmtp> {
  const deliveries: Delivery[] = [];
  const passwords: string[] = [];
  const server = new SMTPServer({
    ...trustedCertificate(),
    secure: true,
    authMethods: ['PLAIN', 'LOGIN'],
    onAuth({ username, password }, _, done) {
      passwords.push(password ?? '');
      if (password !== 'right') return done(refusal(535, '5.7.8 Username and Password not accepted'));
      done(null, { user: username ?? '' });
    },
    onRcptTo: ({ address }, _, done) => done(address.startsWith('nobody') ? refusal(550, '5.1.1 No such user') : null),
    async onData(stream, { envelope }, done) {
      // Whoever is gone before the end has sent nothing.
      const source = await buffer(stream).catch(() => null);
      if (!source) return;
      deliveries.push({
        from: (envelope.mailFrom && envelope.mailFrom.address) || '',
        to: envelope.rcptTo.map(({ address }) => address),
        source,
      });
      done(null);
    },
    ...options,
  });
  server.on('error', () => {});
  server.listen(0, '127.0.0.1');
  await once(server.server, 'listening');
  const { port } = server.server.address() as AddressInfo;
  return {
    settings: { emailProvider: 'custom', smtpHost: 'localhost', smtpPort: port, gmailEmail: email, gmailAppPassword: 'right' },
    deliveries,
    passwords,
    close: () => new Promise((done) => server.close(() => done())),
  };
}
