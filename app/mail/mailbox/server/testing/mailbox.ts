import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer, type TLSSocket } from 'node:tls';
import type { Config } from '#core/shared/config.ts';
import { findProgram, imapServer } from '../../../../../tools/programs.ts';
import { trustedCertificate } from './certificate.ts';

/** A mailbox on a real IMAP server, with a folder of its own. */
export interface TestMailbox {
  email: string;
  /** The settings that connect the app to it. */
  settings: Config;
  /** Puts a message into a folder as another server's delivery would. */
  deliver(raw: string | Buffer, folder?: string): void;
  /** Makes the messages that hold a text unreadable for the server. */
  damage(text: string): void;
  /** Ends each connection once this many bytes have gone to the client; the server sees the line go dead. */
  cutAfter: number;
  /** Commands as the server was given them. */
  commands: string[];
  /** `right`, until its user or their IT department changes it. */
  password: string;
  /** Commands with this word are refused for now. */
  refuses?: string;
  /** What the server seems not to know, such as the numbers of changes. */
  lacks?: RegExp;
  /** Gives every message a new number, as a restored or moved mailbox does. */
  renumber(): void;
  close(): void;
}

/** The IMAP program refuses to serve the superuser. */
const nobody = 65534;
const isRoot = process.getuid?.() === 0;
const [uid, gid] = isRoot ? [nobody, nobody] : [process.getuid?.() ?? nobody, process.getgid?.() ?? nobody];

/** Where mail is kept, as version 2.4 of the server and the versions before it are told. */
const storages: ((folder: string) => string)[] = [
  (folder) => `dovecot_config_version = 2.4.0\ndovecot_storage_version = 2.4.0\nmail_driver = maildir\nmail_path = ${folder}/mail`,
  (folder) => `mail_location = maildir:${folder}/mail`,
];
const settings = (folder: string): string => `
mail_uid = ${uid}
mail_gid = ${gid}
first_valid_uid = 1
first_valid_gid = 1
base_dir = ${folder}/run
ssl = no
namespace inbox {
  inbox = yes
  separator = /
  mailbox Sent {
    special_use = \\Sent
    auto = create
  }
  mailbox Trash {
    special_use = \\Trash
    auto = create
  }
}
`;

/** How the IMAP program is started; it answers on its output. */
function startOf(folder: string): [program: string, args: string[], options: { env: NodeJS.ProcessEnv; uid?: number; gid?: number }] {
  const env = { USER: 'me', HOME: folder, DOVECOT_PRESERVE_ENVS: 'USER HOME', PATH: process.env['PATH'] };
  return [findProgram(imapServer)!, ['-c', join(folder, 'imap.conf')], { env, ...(isRoot && { uid, gid }) }];
}

function configure(folder: string): void {
  for (const storage of storages) {
    writeFileSync(join(folder, 'imap.conf'), storage(folder) + settings(folder));
    const [program, args, options] = startOf(folder);
    if (!spawnSync(program, args, { ...options, input: '', encoding: 'utf8' }).stderr.includes('Error in configuration')) return;
  }
}

export async function startMailbox(email = 'me@quill.example'): Promise<TestMailbox> {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-mail-'));
  chownSync(folder, uid, gid);
  configure(folder);
  const sockets = new Set<TLSSocket>();
  const server = createServer(trustedCertificate(), (socket) => {
    sockets.add(socket);
    socket.on('error', () => {}).on('close', () => sockets.delete(socket));
    signIn(socket, mailbox, () => serve(socket, folder, mailbox));
  });
  server.on('tlsClientError', () => {}).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  let delivered = 0;

  const mailbox: TestMailbox = {
    email,
    settings: { emailProvider: 'custom', imapHost: 'localhost', imapPort: port, gmailEmail: email, gmailAppPassword: 'right' },
    cutAfter: Infinity,
    commands: [],
    password: 'right',
    deliver(raw, name = 'INBOX') {
      const place = join(folder, 'mail', name === 'INBOX' ? '' : `.${name.replaceAll('/', '.')}`);
      for (const part of ['', 'cur', 'new', 'tmp']) own(join(place, part));
      const file = `${1_700_000_000 + delivered++}.test.local`;
      const half = join(place, 'tmp', file);
      writeFileSync(half, raw);
      chownSync(half, uid, gid);
      // The server may look at any moment, and would keep a message as it first saw it.
      renameSync(half, join(place, 'new', file));
      if (sockets.size) waitUntilListed(folder, name, place);
    },
    damage(text) {
      const inbox = join(folder, 'mail/new');
      for (const name of readdirSync(inbox)) if (readFileSync(join(inbox, name), 'utf8').includes(text)) chmodSync(join(inbox, name), 0);
    },
    renumber() {
      for (const file of ['dovecot-uidlist', 'dovecot.index', 'dovecot.index.log', 'dovecot.index.cache'])
        rmSync(join(folder, 'mail', file), { force: true });
    },
    close() {
      for (const socket of sockets) socket.destroy();
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return mailbox;
}

/** While one of its processes looks into a folder, the server's others pass over what was just put there. */
function waitUntilListed(folder: string, name: string, place: string): void {
  const [program, args, options] = startOf(folder);
  for (let tries = 0; tries < 200; tries += 1) {
    const { length } = ['cur', 'new'].flatMap((part) => readdirSync(join(place, part)));
    const { stdout } = spawnSync(program, args, { ...options, input: `1 EXAMINE "${name}"\r\n2 LOGOUT\r\n`, encoding: 'utf8' });
    if (stdout.includes(`* ${length} EXISTS`)) return;
  }
  throw new Error(`The mail server does not list what was put into ${name}.`);
}

function own(folder: string): void {
  mkdirSync(folder, { recursive: true });
  chownSync(folder, uid, gid);
}

/** The IMAP program expects somebody else to check the password. */
function signIn(socket: TLSSocket, mailbox: TestMailbox, accepted: () => void): void {
  socket.write('* OK [CAPABILITY IMAP4rev1] ready\r\n');
  let text = '';
  socket.on('data', function read(data: Buffer) {
    text += data.toString();
    for (let end = text.indexOf('\r\n'); end >= 0; end = text.indexOf('\r\n')) {
      const [tag = '', command = '', ...args] = text.slice(0, end).split(' ');
      text = text.slice(end + 2);
      if (command.toUpperCase() !== 'LOGIN') socket.write(`* CAPABILITY IMAP4rev1\r\n${tag} OK done\r\n`);
      else if (args.at(-1)!.replaceAll('"', '') !== mailbox.password)
        socket.write(`${tag} NO [AUTHENTICATIONFAILED] Invalid credentials\r\n`);
      else {
        socket.off('data', read);
        accepted();
        socket.write(`${tag} OK signed in\r\n`);
        return;
      }
    }
  });
}

function serve(socket: TLSSocket, folder: string, mailbox: TestMailbox): void {
  const [path, args, options] = startOf(folder);
  const program = spawn(path, args, { ...options, stdio: ['pipe', 'pipe', 'ignore'] });
  let sent = 0;
  let greeted = false;
  program.stdout.on('data', (data: Buffer) => {
    // Its greeting is for a client that has not signed in.
    const told = greeted ? data : data.subarray(data.indexOf('\n') + 1);
    const rest = mailbox.lacks ? Buffer.from(told.toString('latin1').replace(mailbox.lacks, 'X-NONE'), 'latin1') : told;
    greeted = true;
    const allowed = rest.subarray(0, Math.max(0, mailbox.cutAfter - sent));
    sent += rest.length;
    socket.write(allowed, () => sent > mailbox.cutAfter && socket.destroy());
  });
  socket.on('data', (data: Buffer) => {
    const text = data.toString('latin1');
    mailbox.commands.push(...text.split('\r\n').filter(Boolean));
    if (mailbox.refuses && text.includes(mailbox.refuses)) return void socket.write(`${text.split(' ')[0]} NO [INUSE] Try again later\r\n`);
    return void program.stdin.write(data);
  });
  program.stdin.on('error', () => {});
  program.on('exit', () => socket.end());
  socket.on('close', () => program.kill());
}
