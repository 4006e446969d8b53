import { headerPerson } from '#core/shared/header-words.ts';
import { on } from '#core/page/handlers.ts';
import { ask } from '#core/page/ask.ts';
import { saveEml } from '../../shared/report-routes.ts';

/** The id of the mail that was built last, by which its file is known again when it is imported. */
export let _zvLastEmlMid = '';
const localDomain = 'zovira.local';

/** A value that can't begin a header of its own. */
function inOneLine(value: string): string {
  return value.replace(/[\r\n]+/g, ' ').trim();
}

function from(): string[] {
  const email = inOneLine(on._inboxMeEmails?.[0] ?? '');
  const name = inOneLine(on._zvPeopleInfo?.[email.toLowerCase()]?.name ?? '').replaceAll('"', '');
  return email ? [`From: ${headerPerson({ name, email })}`] : [];
}

/** Ties the mail to the one it answers; nothing for a new mail. */
function thread(): string[] {
  const { messageId = '', references = '' } = on._zvReplyRef ?? {};
  const id = inOneLine(messageId);
  if (!id) return [];
  const parent = id.startsWith('<') ? id : `<${id}>`;
  const earlier = inOneLine(references);
  return [`In-Reply-To: ${parent}`, `References: ${earlier.includes(parent) ? earlier : `${earlier} ${parent}`.trim()}`];
}

/** Who a mail is from, when it was written, its own id and the mail it answers, each on a line ended by `CRLF`. */
export function _zvEmlIdentityHeaders(CRLF: string): string {
  const random = Math.random().toString(36).slice(2, 10);
  _zvLastEmlMid = `<zv-${Date.now().toString(36)}-${random}@${localDomain}>`;
  const lines = [...from(), `Date: ${new Date().toUTCString()}`, `Message-ID: ${_zvLastEmlMid}`, ...thread()];
  return lines.map((line) => line + CRLF).join('');
}

/** Writes a built mail into the data folder's `out` and shows it there. */
export function _coReportDownloadEml(eml: string, filename = 'report.eml'): void {
  void ask(saveEml, { filename, eml, openFolder: true });
}
