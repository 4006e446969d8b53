import type { ToCome } from '#core/page/to-come.ts';

/** What the cards of the AI call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _mailCompose(mail: {
    mode: 'new';
    to: string;
    subject: string;
    bodyHtml: string;
    companyId: string;
    kind: 'oneoff';
    source: string;
  }): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
