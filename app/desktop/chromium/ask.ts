import { html } from '../html.ts';
import type { Question, ShellWindow, WindowPlan } from '../platform.ts';

const mark = '__ZV_ANSWER__';

/** A message box as a window of its own: the browser has none that doesn't belong to a page. */
export function askInWindow(
  open: (plan: WindowPlan) => ShellWindow,
  { title = 'zovira', message, detail, buttons = ['OK'], wayOut = buttons.length - 1 }: Question,
): Promise<number> {
  const press = buttons.map(
    (label, at) => `<button ${at ? '' : 'autofocus'} onclick="console.log('${mark}${at}')">${html(label)}</button>`,
  );
  const page = `<!doctype html><title>${html(title)}</title><style>${style}</style><h1>${html(message)}</h1><p>${html(detail)}</p><footer>${press.join('')}</footer>`;
  const window = open({ address: `data:text/html;charset=utf-8,${encodeURIComponent(page)}`, width: 460, height: 240, frameless: true });
  return new Promise((done) => {
    window.events.once('closed', () => done(wayOut));
    window.events.on('said', (text) => {
      if (!text.startsWith(mark)) return;
      done(Number(text.slice(mark.length)));
      window.destroy();
    });
  });
}

const style = `
  body { margin: 24px; font: 14px/1.5 system-ui; background: #0b1220; color: #dbe4ee }
  h1 { font-size: 16px; margin: 0 0 8px }
  p { margin: 0; white-space: pre-wrap; color: #9db0c4 }
  footer { position: fixed; right: 24px; bottom: 20px; display: flex; gap: 8px; flex-direction: row-reverse }
  button { font: inherit; padding: 6px 14px; border-radius: 6px; border: 1px solid #33465c; background: none; color: inherit }
  button:first-child { background: #dbe4ee; color: #0b1220 }
`;
