/** Blocks as HTML that every mail program shows: tables and inline styles. What is not filled in yet is left out. */
import { cleanHtml } from '#core/page/clean-html.ts';
import { html, type Html, trusted } from '#core/page/html.ts';
import { legible, readableOn } from '#core/shared/colour.ts';
import { completeAddress } from '#mail/composer/shared/text.ts';
import { _ebHex, type Block, noBrand, pixels } from '../../shared/blocks.ts';

/** The HTML of a text block, by allow-list; merge tokens are words, and pass. */
export function _ebSafeHtml(content = ''): string {
  return cleanHtml(content).text;
}

const table = (rows: Html | Html[], style = '', width = '100%'): Html =>
  html`<table role="presentation" width="${width}" cellpadding="0" cellspacing="0" border="0" style="${style}"><tbody>${rows}</tbody></table>`;

const ink = '#222222';

const addressOf = (typed = ''): string => typed.trim() && completeAddress(typed.trim());

function detailsHtml({ eyebrow, title, rows = [], note, color }: Extract<Block, { t: 'details' }>): Html | '' {
  const told = rows.filter(({ v }) => v);
  if (!title && !told.length && !note) return '';
  const colour = _ebHex(color, noBrand.primary);
  const line = ({ l, v }: (typeof rows)[number]): Html =>
    html`<tr><td valign="top" style="padding:2px 14px 2px 0;color:#666;white-space:nowrap">${l}</td><td width="100%" style="padding:2px 0">${v}</td></tr>`;
  const content = [
    eyebrow &&
      html`<div style="font-size:11px;font-weight:bold;letter-spacing:1px;text-transform:uppercase;color:${legible(colour, ink, '#f6f6f9')}">${eyebrow}</div>`,
    title && html`<div style="margin:2px 0 6px;font-size:17px;font-weight:bold">${title}</div>`,
    table(told.map(line), 'font-size:14px'),
    note && html`<div style="margin-top:6px;font-size:13px;color:#666">${note}</div>`,
  ];
  return table(html`<tr><td style="padding:14px 16px;border-left:4px solid ${colour};background:#f6f6f9">${content}</td></tr>`);
}

function blockHtml(block: Block): Html | '' {
  switch (block.t) {
    case 'bar': {
      const half = (colour: string): Html => html`<td height="6" style="background:${colour};font-size:0;line-height:0">&nbsp;</td>`;
      return table(html`<tr>${half(_ebHex(block.c1, noBrand.primary))}${half(_ebHex(block.c2, noBrand.accent))}</tr>`);
    }
    case 'logo':
      return block.url
        ? html`<img src="${addressOf(block.url)}" alt="Logo" height="${pixels(block.h, 40)}" style="display:block;border:0">`
        : '';
    case 'image':
      return block.url
        ? html`<img src="${addressOf(block.url)}" alt="${block.alt}" width="600" style="display:block;max-width:100%;border:0">`
        : '';
    case 'heading': {
      const size = block.size === 'l' ? 26 : block.size === 's' ? 16 : 20;
      return html`<div style="font-size:${size}px;line-height:1.25;font-weight:bold;text-align:${block.align === 'center' ? 'center' : 'left'}">${block.text}</div>`;
    }
    case 'text':
      return trusted(_ebSafeHtml(block.html));
    case 'details':
      return detailsHtml(block);
    case 'button': {
      if (!block.url?.trim()) return '';
      const colour = _ebHex(block.color, noBrand.primary);
      const [paper, words] = block.style === 'line' ? ['#ffffff', legible(colour, ink, '#ffffff')] : [colour, readableOn(colour)];
      const look = `display:inline-block;padding:10px 22px;color:${words};font-weight:bold;text-decoration:none`;
      const face = html`<a href="${addressOf(block.url)}" style="${look}">${block.text}</a>`;
      return table(html`<tr><td style="background:${paper};border:2px solid ${colour};border-radius:6px">${face}</td></tr>`, '', '');
    }
    case 'signature':
      return html`{{signature}}`;
    case 'divider':
      return html`<div style="border-top:1px solid #dddddd;font-size:0;line-height:0">&nbsp;</div>`;
    case 'spacer':
      return html`<div style="height:${pixels(block.h, 16)}px;line-height:${pixels(block.h, 16)}px;font-size:0">&nbsp;</div>`;
    case 'footer':
      return html`<div style="font-size:12px;color:#777">${cleanHtml(block.text ?? '')}</div>`;
    default:
      return '';
  }
}

export function _ebRender(blocks: readonly Block[]): string {
  const rows = blocks.map(blockHtml).flatMap((content) => (content ? [html`<tr><td style="padding:0 0 14px">${content}</td></tr>`] : []));
  return rows.length
    ? table(rows, `max-width:600px;font-family:Helvetica,Arial,sans-serif;font-size:15px;line-height:1.5;color:${ink}`).text
    : '';
}
