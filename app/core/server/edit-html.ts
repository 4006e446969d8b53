import { Parser } from 'htmlparser2';
import { xmlText } from '#core/shared/xml-text.ts';

export type Attributes = { [name: string]: string };

export interface HtmlEdits {
  /** Gives what a tag is to have instead, or nothing to leave it. */
  attributes(tag: string, given: Attributes): Attributes | undefined;
}

/** Changes single tags of a document, and leaves every other byte as its writer had it. */
export function editHtml(html: string, edits: HtmlEdits): string {
  let [edited, done] = ['', 0];
  const parser = new Parser({
    onopentag(tag, given, isImplied) {
      const changed = isImplied ? undefined : edits.attributes(tag, given);
      if (!changed) return;
      const parts = Object.entries(changed).map(([name, value]) => `${name}="${xmlText(value)}"`);
      edited += `${html.slice(done, parser.startIndex)}<${[tag, ...parts].join(' ')}>`;
      done = parser.endIndex + 1;
    },
  });
  parser.end(html);
  return edited + html.slice(done);
}

/** The document with something added as the last thing that it shows. */
export function atEndOfBody(html: string, addition: string): string {
  const [, end = ''] = /((?:<\/body\s*>\s*)?<\/html\s*>\s*|<\/body\s*>\s*)$/i.exec(html.slice(-200)) ?? [];
  return html.slice(0, html.length - end.length) + addition + end;
}
