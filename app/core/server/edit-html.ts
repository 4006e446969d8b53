import { Parser } from 'htmlparser2';
import { xmlText } from '#core/shared/xml-text.ts';

export type Attributes = { [name: string]: string };

/** Each gives what is to stand in the place of what it is shown, or nothing to leave it. */
export interface HtmlEdits {
  attributes?(tag: string, given: Attributes): Attributes | undefined;
  /** A piece of text as it is written, and the elements that it stands in, the outermost first. */
  text?(written: string, within: readonly string[]): string | undefined;
}

/** Changes single tags and texts of a document, and leaves every other byte as its writer had it. */
export function editHtml(html: string, edits: HtmlEdits): string {
  const within: string[] = [];
  let [edited, done] = ['', 0];
  const put = (replacement: string | undefined): void => {
    if (replacement === undefined) return;
    edited += html.slice(done, parser.startIndex) + replacement;
    done = parser.endIndex + 1;
  };
  const parser = new Parser({
    onopentag(tag, given, isImplied) {
      within.push(tag);
      const changed = isImplied ? undefined : edits.attributes?.(tag, given);
      put(changed && `<${[tag, ...Object.entries(changed).map(([name, value]) => `${name}="${xmlText(value)}"`)].join(' ')}>`);
    },
    onclosetag: () => void within.pop(),
    ontext: () => put(edits.text?.(html.slice(parser.startIndex, parser.endIndex + 1), within)),
  });
  parser.end(html);
  return edited + html.slice(done);
}

/** The document with something added as the last thing that it shows. */
export function atEndOfBody(html: string, addition: string): string {
  const [, end = ''] = /((?:<\/body\s*>\s*)?<\/html\s*>\s*|<\/body\s*>\s*)$/i.exec(html.slice(-200)) ?? [];
  return html.slice(0, html.length - end.length) + addition + end;
}
