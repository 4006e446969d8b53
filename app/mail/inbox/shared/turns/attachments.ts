/** Which of a message's files are worth showing: signature logos and inline pictures are not. */
import { rawLines } from '#core/shared/raw-lines.ts';
import type { InboxMessage } from '../message.ts';

interface File {
  name?: string;
  mime?: string;
  size?: number;
  inline?: boolean;
  cleared?: boolean;
  removed?: boolean;
}

/** A visible file, with the message that brought it. */
export interface ListedFile {
  name: string;
  emailId: string;
  idx: number;
  hasFile: boolean;
  filed: boolean;
  subject: string;
  from: string;
  at: string;
}

/** Of the base64 text: some 45 KB. */
const smallestPhoto = 60_000;

export function _inboxIsImgName(name: string): boolean {
  return /\.(?:png|jpe?g|gif|bmp|webp|svg|ico|tiff?|heic|avif)$/i.test(name);
}

const artworkNames = new RegExp(
  rawLines`
    image0(?!\.)|(?<!cata)logo|(?<!sil)icon|signature|banner|facebook|twitter|linkedin|instagram|social|badge|spacer|avatar|
    emailsig|outlook-
  `,
  'i',
);

/** Whether a name looks like the artwork of a signature. A phone calls the first photo that it sends `image0.jpeg`. */
export function _inboxIsSigName(name: string): boolean {
  return artworkNames.test(name);
}

function isArtwork({ name = '', mime = '', size = 0, inline }: File): boolean {
  const isImage = mime.toLowerCase().startsWith('image/') || _inboxIsImgName(name);
  return isImage && (Boolean(inline) || size < smallestPhoto || _inboxIsSigName(name));
}

export function _inboxVisAtts<Entry extends File>(atts: readonly Entry[] = []): { shown: Entry[]; hidden: number } {
  const kept = atts.filter(({ cleared, removed }) => !cleared && !removed);
  const shown = kept.filter((file) => !isArtwork(file));
  return { shown, hidden: kept.length - shown.length };
}

export function _inboxAttsFromMsgs(msgs: readonly InboxMessage[]): ListedFile[] {
  return msgs.flatMap(({ id, dir, from, addr = '', to = '', subject = '', at = '', attachments }) =>
    _inboxVisAtts(attachments).shown.map(({ name, idx, hasFile, filed }) => {
      return { name, emailId: id, idx, hasFile, filed, subject, from: dir === 'in' ? from || addr : `you → ${to}`, at };
    }),
  );
}
