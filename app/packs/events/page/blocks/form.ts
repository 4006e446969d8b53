// The form of a registration page, as guests fill it in and as the previews show it.
import { html, trusted, type Html } from '#core/page/html.ts';
import { alwaysAsked, type FormField } from '../../shared/page-design.ts';

function question({ key, label, type, required, options = [] }: FormField): Html {
  const must = required ? trusted(' required') : '';
  const name = `answer.${key}`;
  if (type === 'checkbox') return html`<label class="tick"><input type="checkbox" name="${name}" value="Yes"${must} /> ${label}</label>`;
  const box =
    type === 'textarea'
      ? html`<textarea name="${name}" rows="3"${must}></textarea>`
      : type === 'select'
        ? html`<select name="${name}"${must}><option value="">Choose…</option>${options.map((one) => html`<option>${one}</option>`)}</select>`
        : html`<input type="${type}" name="${name}"${must} />`;
  return html`<label>${label}${required ? '' : html` <small>optional</small>`}${box}</label>`;
}

export interface OpenForm {
  form: FormField[];
  /** All seats are taken. */
  full?: boolean;
  closed?: boolean;
  calledOff?: boolean;
  contactEmail: string;
  /** Nobody registers; by the host's own link, visitors sign in at the door. */
  walkIn?: boolean;
  atDoor?: boolean;
}

/** What a guest does here, in the same words wherever the page offers it. */
export function deedOf({ full, walkIn }: Pick<OpenForm, 'full' | 'walkIn'>): string {
  return full ? 'Join the waiting list' : walkIn ? 'Sign in' : 'Register';
}

/** The card in which a guest registers, with the state of the page over it. */
export function registrationForm({ form: fields, full, closed, calledOff, contactEmail, walkIn, atDoor }: OpenForm): Html {
  const contact = contactEmail ? html`<p class="ev-quiet">Questions? <a href="mailto:${contactEmail}">${contactEmail}</a></p>` : '';
  if (calledOff) return html`<h2>This event was called off</h2>${contact}`;
  if (closed) return html`<h2>Registration is closed</h2>${contact}`;
  if (walkIn && !atDoor) return html`<h2>Come by any time</h2><p>No need to register.</p>${contact}`;
  // A host who lists them too means these three, and may want the company in any case.
  const company = fields.find(({ key }) => key === 'company');
  const deed = deedOf({ full, walkIn });
  // On the host's tablet, nobody is offered what earlier visitors typed.
  const known = (what: string): string => (walkIn ? 'off' : what);
  return html`<form id="register" autocomplete="${known('on')}">
    ${!walkIn && html`<p class="state">${full ? '● Waiting list open' : '● Open registration'}</p>`}
    <h2>${deed}</h2>
    ${full ? html`<p>All seats are taken. Leave your name, and your host writes to you when one is free.</p>` : ''}
    <label>Name<input name="name" autocomplete="${known('name')}" required /></label>
    <label>Email<input name="email" type="email" autocomplete="${known('email')}" required /></label>
    <label>Company${!company?.required && html` <small>optional</small>`}<input name="company" autocomplete="${known('organization')}"${company?.required && trusted(' required')} /></label>
    ${fields.filter(({ key }) => !alwaysAsked.includes(key)).map(question)}
    <p class="fault" role="alert"></p>
    <button>${deed}</button>
    ${contact}
  </form>`;
}
