import { ask } from '#core/page/ask.ts';
import { type BriefAbout, companyBrief } from '../../shared/brief.ts';

type Typed = HTMLInputElement | HTMLTextAreaElement;

/** What the button beside a description says. */
export interface DescribeWords {
  writing: string;
  noName: string;
  /** Stands before the reason of a failure, of which so many characters are shown. */
  mark: string;
  longest: number;
}

function say(button: HTMLButtonElement, label: string, words: string, whole: string = words): void {
  const { title } = button;
  Object.assign(button, { textContent: words, title: whole });
  setTimeout(() => {
    button.title = title;
    button.innerHTML = label;
    button.disabled = false;
  }, 2400);
}

/** Lets AI write a description into a form's box, from what the form says; it is stored when the form is. */
export async function _aiDescribeInto(box: Typed, button: HTMLButtonElement, about: BriefAbout, words: DescribeWords): Promise<void> {
  if (button.disabled) return;
  const label = button.innerHTML;
  button.disabled = true;
  if (!about.name) return say(button, label, words.noName);
  button.textContent = words.writing;
  const answer = await ask(companyBrief, about);
  const why = (!answer.ok && answer.error) || 'Failed';
  if (!answer.ok || !answer.text) return say(button, label, words.mark + why.slice(0, words.longest), why);
  box.value = answer.text;
  box.focus();
  button.innerHTML = label;
  button.disabled = false;
}

function textOf(name: string): string {
  return document.querySelector<Typed>(`#coDetailsForm [name="${name}"]`)?.value.trim() ?? '';
}

const words: DescribeWords = { writing: 'Writing…', noName: 'Enter a company name first', mark: '⚠ ', longest: 40 };

/** Fills the description of the company whose form is open. */
export async function _coAiDescribe(): Promise<void> {
  const box = document.querySelector<HTMLTextAreaElement>('#coDetailsForm [name=companyDescription]');
  const button = box?.closest('.cell')?.querySelector<HTMLButtonElement>('.ai');
  if (box && button)
    await _aiDescribeInto(
      box,
      button,
      { name: textOf('companyName'), url: textOf('companyUrl'), industry: textOf('companyIndustry') },
      words,
    );
}
