import type { Program } from '../app/core/server/platform/programs.ts';

export { chromium, findOnPath, findProgram, type Program } from '../app/core/server/platform/programs.ts';

export const imapServer: Program = {
  name: "Dovecot's IMAP server",
  places: ['/usr/lib/dovecot/imap', '/opt/homebrew/libexec/dovecot/imap', '/usr/local/libexec/dovecot/imap'],
  debian: 'dovecot-imapd',
  brew: 'dovecot',
};

export const ffmpeg: Program = {
  name: 'ffmpeg',
  places: ['ffmpeg', '/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg'],
  debian: 'ffmpeg',
  brew: 'ffmpeg',
};
