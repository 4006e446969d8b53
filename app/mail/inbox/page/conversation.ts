import { html, type Html } from '#core/page/html.ts';
import { avatar } from '#core/page/kit/portrait.ts';
import { ownName } from '#core/shared/self.ts';
import { inbox } from './state.ts';

/** One message of a conversation. */
export interface Turn {
  dir: 'in' | 'out';
  /** The sender as the mail names them. */
  who: string;
  /** Whom to name on a mail that went out, where it is not the user. */
  whoOut: string;
  text: string;
  date: string;
  /** The address of the sender's photograph. */
  picture?: string | undefined;
  /** Stands under the text: the files that came along. */
  files?: Html | false;
}

function nameOf({ dir, who, whoOut }: Turn): string {
  const named =
    who
      .replace(/<[^>]*>/g, '')
      .replaceAll('"', '')
      .trim() || who.trim();
  if (dir === 'in') return named || 'Unknown';
  return whoOut || (who && who !== 'you' && ownName(inbox._zvCfgCache ?? {})) || 'You';
}

const dayOf = (date: string): string => new Date(date).toLocaleDateString('en', { weekday: 'short', month: 'short', day: 'numeric' });
const clockOf = (date: string): string => new Date(date).toLocaleTimeString('en-GB', { hour: 'numeric', minute: '2-digit' });

/** A conversation with its oldest message first; `turns` come with the newest first. */
export function _msgConvoBodyHtml(turns: readonly Turn[], hash: string): Html {
  if (!turns.length) return html`<p class="muted">No readable content.</p>`;
  let day = '';
  const one = (turn: Turn): Html => {
    const isNewDay = Boolean(turn.date) && dayOf(turn.date) !== day;
    day = turn.date ? dayOf(turn.date) : day;
    const name = nameOf(turn);
    return html`${isNewDay && html`<div class="letter-day">${day}</div>`}
      <div class="letter">
        <div class="letter-who">${avatar({ name, picture: turn.picture, size: 16 })}<b>${name}</b>${turn.date && html`<span class="num muted">${clockOf(turn.date)}</span>`}</div>
        <div class="letter-text">${turn.text}</div>${turn.files}
      </div>`;
  };
  return html`<div class="letters" data-msgconvo="${hash}">${turns.toReversed().map(one)}</div>`;
}
