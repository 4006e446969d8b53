import { html, type Html } from '#core/page/html.ts';

const head = `<!doctype html><meta charset="utf-8"><meta http-equiv="content-security-policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:"><body style="font:14px/1.5 sans-serif;color:#1c1c22;background:#fff">`;

/** A message's HTML on white, in a frame in which nothing runs and nothing is fetched. */
export function paper(content: string): Html {
  return html`<iframe class="message-paper" title="Message" sandbox="" srcdoc="${head + content}"></iframe>`;
}

/** A template with what will be filled in marked; `table` names the table that takes the place of its marker. */
export function templatePreview(content: string, table: string): Html {
  const name = '<mark>FirstName</mark>';
  const box = `<span style="display:block;padding:12px;border:1px dashed #888;color:#555">${table}</span>`;
  return paper(content.replace(/\{\{FirstName\}\}/gi, name).replaceAll('INSERTTABLE', box));
}
