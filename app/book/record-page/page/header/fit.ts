import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

/** How well a company fits, among its stats; a press has the AI look at it again. */
export function fitStat(record: Fields, marks: Record<string, unknown>): Html | '' {
  const [score, grade] = [firstText(record, 'icpScore'), firstText(record, 'icpGrade')];
  if (!score && !grade) return '';
  const press = call(
    '_icpPillClick',
    firstText(record, 'id'),
    firstText(record, 'companyName', 'name'),
    firstText(record, 'companyUrl', 'url', 'website'),
  );
  const title = 'How well it fits your target customer. Press to look at it again.';
  const value = score ? html`<span class="num">${score}</span>` : grade;
  return html`<div${attributes(marks)}><dt data-flabel="1">Fit score</dt><dd><button${attributes({ type: 'button', title, onclick: press })}>${value}</button></dd>${score && grade && html`<dd class="sub">${grade}</dd>`}</div>`;
}
