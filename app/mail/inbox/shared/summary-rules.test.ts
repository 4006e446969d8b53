import { expect, test } from 'vitest';
import { _shareStripInternal, _sumWords, _threadGroundingText, _threadSumClean, _threadSumGround } from './summary-rules.ts';

test.each([
  ['Lead\r\n\n[ ] Send the quote\n[x] send the QUOTE.\n[ ]\nLead', 'Lead\n[ ] Send the quote\nLead'],
  ['Here is the summary:\nLead\n- [ ] **Send** the quote\n* [x] Call Bo\n[] Ask', 'Lead\n[ ] Send the quote\n[x] Call Bo\n[ ] Ask'],
  ['## Where it stands\nLead: next\n**Open items:**\n[ ] Ask\nDone:\n[x] Call Bo', 'Lead: next\n[ ] Ask\n[x] Call Bo'],
  ['[x] Call Bo (internal).\n[ ] Call Bo', '[x] Call Bo (internal).'],
  ['[x] NDA received — on file in Documents (12 Aug)', ''],
  ['[ ] Отправить счёт\n[ ] 見積を送る\n[x] отправить счёт', '[ ] Отправить счёт\n[ ] 見積を送る'],
  ['[ ] Demo is scheduled for Dec 28 (internal)', '[ ] Demo was set for Dec 28 (internal)'],
  ['Upcoming visit on 3 January. A call is booked for Jan 10.', 'Past visit on 3 January. A call is booked for Jan 10.'],
  ['[x] Demo booked Tue, Jan 5', '[x] Demo was set for Tue, Jan 5'],
  ['[x] Anna booked a demo for Jan 5', '[x] Anna booked a demo for Jan 5'],
  ['Asked on Jan 5, but not yet scheduled with Bo', 'Asked on Jan 5, but not yet scheduled with Bo'],
  ['[ ] Visit to be planned; offer sent Jan 5', '[ ] Visit to be planned; offer sent Jan 5'],
  ['Asked on 2027-01-02, scheduled for February 1st', 'Asked on 2027-01-02, scheduled for February 1st'],
])('cleaning, on 10 January: %s', (summary, cleaned) => {
  const now = new Date(2027, 0, 10, 15);
  expect(_threadSumClean(summary, now)).toBe(cleaned);
  expect(_threadSumClean(cleaned, now)).toBe(cleaned);
});

test.each([
  ['About the freezer\n[ ] Pay 12500\n[ ] Ask by 25\n[ ] Book the flight (internal)', 'About the freezer\n[ ] Pay 12500\n[ ] Ask by 25'],
  ['About the freezer\n[ ] Book the flight', 'About the freezer'],
  ['About it\n[ ] Confirm the pricing\n[ ] Settle its delivery', 'About it\n[ ] Confirm the pricing\n[ ] Settle its delivery'],
  ['All is well\n[ ] Book the flight', 'Nothing outstanding in this thread.'],
  ['[ ] Book the flight', ''],
  ['All is well', 'All is well'],
  ['[ ] 見積を送る', '[ ] 見積を送る'],
])('grounding: %s', (summary, grounded) => {
  expect(_threadSumGround(summary, new Set(_sumWords('The freezer’s price is $12,500, internal. Can you deliver? 見積書をください')))).toBe(
    grounded,
  );
  expect(_threadSumGround(summary, new Set())).toBe(summary);
});

test('what a model marked as internal stays here, wherever in the line it did', () => {
  const summary =
    'They wait.\n[ ] Approve 10% off (internal), due 5 Jan\n[ ] Call Bo (Internal note)\n[ ] Quote a fridge (internal height 2 m)';
  expect(_shareStripInternal(summary)).toBe('They wait.\n[ ] Quote a fridge (internal height 2 m)');
});

test('only what is on file is told as being so', () => {
  const none = { docs: [], acts: [], opps: [] };
  expect(_threadGroundingText(none)).toBe('');
  expect(_threadGroundingText({ ...none, notesExt: [{ call: true, at: '3 Oct', text: 'Agreed' }] })).toMatch(
    /^\n\nALREADY ON FILE[^\n]*\nNotes and calls \(shareable\): CALL \(3 Oct\) Agreed\n$/,
  );
});
