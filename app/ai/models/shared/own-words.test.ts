import { expect, test } from 'vitest';
import { declined, leftBlank, mailIn, ownWords, plainWords, signed, withoutMarks } from './own-words.ts';

test.each([
  ['Here’s a short follow-up email:\n\nSubject: The room\n\nHi Ann,\n\nit is ready.', 'Subject: The room\n\nHi Ann,\n\nit is ready.'],
  ['**Here is a LinkedIn connection note (24 characters):**\n\n"Hi Ann, I saw your talk."', 'Hi Ann, I saw your talk.'],
  [
    'Certainly! Here is a polished version of your message:\n\n```\nHi Ann,\nbye\n```\n\nLet me know if you’d like a different tone!',
    'Hi Ann,\nbye',
  ],
  ['Sure!\n\nHi Ann,\n\nThursday works.\n\n---\n\n*(Word count: 4)*', 'Hi Ann,\n\nThursday works.'],
  ['Hi Ann,\n\nThursday works.\n\n---\nLet me know if you would like a shorter version.', 'Hi Ann,\n\nThursday works.'],
  ['Hier ist ein Entwurf für die E-Mail:\n\nHallo Ann,', 'Hallo Ann,'],
  ['Hier ist eine Antwort auf die E-Mail:\n\nLieber Jörg,', 'Lieber Jörg,'],
  ['Voici un brouillon de réponse\u00a0:\n\nBonjour Zoé,', 'Bonjour Zoé,'],
  ['Gerne!\n\nSehr geehrter Herr Orr,\n\ngern.', 'Sehr geehrter Herr Orr,\n\ngern.'],
])('a model’s remarks on %j are left out', (answer, text) => expect(ownWords(answer)).toBe(text));

test.each([
  'Sure, Thursday at 2 works.\n\nI will bring the drawings.',
  'Here are the numbers you asked for:\n\n- Roof: $48,000',
  'Here’s the email address you asked for:\nann@lark.example',
  'Here is a summary of our call:\n\n- You want a cold room',
  'Hi Ann,\n\nFeel free to forward this email to your team.',
  'I’m afraid I can’t make Thursday. Would Friday suit you?',
  'Sorry for the delay: the draft of the contract is attached.',
])('%j is all the mail’s own', (text) => expect([ownWords(text), declined.test(text)]).toEqual([text, false]));

test.each([
  'I’m sorry, but I can’t assist with that request.',
  'I can’t write this email without knowing the price.',
  'I am unable to create messages that mislead people.',
  'As an AI language model, I have no access to your calendar.',
])('%j is no text for others', (text) => expect(text).toMatch(declined));

test('a mail is signed with the sender’s name, and what else a model left open is told', () => {
  const { subject, body } = mailIn(
    '**Subject:** The room\n\nHi [First Name],\n\nsee [our page](https://lark.example) by [Date].\n\nBest,\n[Your Name]\n[Your Title]\n[Your Company]',
  );
  const text = signed(body, { name: 'Sam Ortiz', company: 'Lark' });
  expect([subject, text.split('\n').slice(-3), leftBlank(text)]).toEqual([
    'The room',
    ['Best,', 'Sam Ortiz', 'Lark'],
    ['[First Name]', '[Date]'],
  ]);
  expect(leftBlank('It costs [confirm: the price], says [PERSON_9] in [1].')).toEqual(['[confirm: the price]', '[PERSON_9]']);
});

test.each([
  ['**Betreff:** Angebot\n\nBis [Datum].\n\nViele Grüße\n[Ihr Vorname]\n[Ihre Position]\n[Ihr Unternehmen]', ['Sam', 'Lark'], '[Datum]'],
  [
    'Objet : Devis\n\nBonjour [Prénom],\n\nCordialement,\n[Votre nom]\n[Vos coordonnées]\n[Votre société]',
    ['Sam Ortiz', 'Lark'],
    '[Prénom]',
  ],
  ['Asunto: Oferta\n\nHola [Nombre del cliente],\n\nSaludos,\n[Tu nombre]\n[Tu empresa]', ['Sam Ortiz', 'Lark'], '[Nombre del cliente]'],
])('so is one in another language: %j', (answer, end, open) => {
  const { subject, body } = mailIn(answer);
  const text = signed(body, { name: 'Sam Ortiz', company: 'Lark' });
  expect([subject === '', text.split('\n').slice(-2), leftBlank(text)]).toEqual([false, end, [open]]);
});

test('what is shown as it stands has no marks', () => {
  expect(withoutMarks('## Where it stands\n\n* **Price:** open, 2 * 3 rooms\n')).toBe('Where it stands\n\n- Price: open, 2 * 3 rooms');
  expect(plainWords('*Sold* 2 * 3 * 4 in [lark.example](https://lark.example/a), by [the plan](https://lark.example/b)')).toBe(
    'Sold 2 * 3 * 4 in https://lark.example/a, by the plan (https://lark.example/b)',
  );
});
