/** One conversation: who begins, and what is said in turns. `{place}`, `{count}`, `{price}`, `{weekday}` and `{city}` are filled in. */
export interface Conversation {
  subject: string;
  begins: 'them' | 'us';
  turns: readonly string[];
}

export const conversations: readonly Conversation[] = [
  {
    subject: 'Quote for {count} loggers',
    begins: 'them',
    turns: [
      'We need {count} loggers for the {place}. What would that cost, and how soon could they be here?',
      '{count} loggers come to {price}, with certificates. We can ship within a week of your order.',
      'That fits. I will take it to our meeting on {weekday}.',
    ],
  },
  {
    subject: 'Readings from the {place}',
    begins: 'them',
    turns: [
      'The export is attached. Could you look at the night of the 18th? It went up by two degrees for an hour.',
      'That was the defrost cycle: it runs at three and takes 50 minutes. I would move the alarm to 70 minutes for that room.',
      'Done, and the alarm stayed quiet last night. Thank you.',
    ],
  },
  {
    subject: 'Visit on {weekday}',
    begins: 'us',
    turns: [
      'I am in {city} on {weekday}. Could I see the {place} around ten?',
      'Ten is good. Park behind the loading dock and ask for me at the gate.',
    ],
  },
  {
    subject: 'Auditor asks for certificates',
    begins: 'them',
    turns: [
      'Our auditor comes on {weekday} and wants a certificate for each probe. Where do I find them?',
      'All {count} are attached as one file. In the app they stand under Documents as well.',
      'Perfect, that is one worry less.',
      'Good luck on {weekday}. Call me if the auditor has questions about the method.',
    ],
  },
  {
    subject: 'Probe reads too high',
    begins: 'them',
    turns: [
      'One probe in the {place} reads half a degree above our own thermometer. Is that within limits?',
      'The limit is 0.3°, so no. A calibrated spare leaves here today, and you can send the old one back in the same box.',
    ],
  },
  {
    subject: 'Trial of the {place}',
    begins: 'us',
    turns: [
      'The trial ends this week. {count} days without a gap in the readings, and two door alarms that were real. How did it go for your people?',
      'They like it, the night shift above all. Finance asks whether we could pay by site.',
      'You can: one invoice a site, net 30. I have split the quote, it comes to {price} in all.',
    ],
  },
  {
    subject: 'Invoice with two totals',
    begins: 'them',
    turns: [
      'The invoice shows two totals and our system takes only one. Can you send it again?',
      'Here it is with one total of {price}. The old one is cancelled.',
    ],
  },
  {
    subject: 'Alarm at four in the morning',
    begins: 'them',
    turns: [
      'The alarm for the {place} rang at four this morning and nobody knew who should go. Can it call a second person?',
      'Yes. I have set it to call your maintenance lead after ten minutes. Please try it once while everybody is awake.',
      'Tried it, works. He was less happy than I am.',
    ],
  },
  {
    subject: 'Price list for next year',
    begins: 'us',
    turns: [
      'Here is the price list for next year. Loggers stay as they are, monitoring goes up by two percent in March.',
      'Thank you for the early word. We would rather renew before March then.',
      'I will send the renewal this week, at this year’s price.',
    ],
  },
  {
    subject: 'New {place}',
    begins: 'them',
    turns: [
      'We are building a second {place}. How many probes would you put in, and does one gateway still do?',
      'Four probes, one in each corner, and the gateway you have serves both. That makes {price} with the installation.',
      'Please come and look at the plan before we pour the floor.',
      'With pleasure. {weekday} at nine?',
      'See you then.',
    ],
  },
  {
    subject: 'Delivery to the side entrance',
    begins: 'us',
    turns: [
      'Your {count} loggers left our warehouse this morning and arrive on {weekday}.',
      'Please send them to the side entrance, the dock is closed that day.',
      'The carrier knows.',
    ],
  },
  {
    subject: 'Who signs the contract?',
    begins: 'us',
    turns: ['The contract is ready. Does it go to you or to your operations director?', 'To both of us, please. She signs, I read.'],
  },
  {
    subject: 'Battery at 12 percent',
    begins: 'them',
    turns: [
      'The app says that a logger in the {place} is down to 12 percent. How long does that last?',
      'About ten weeks. I will bring new batteries for all {count} at the next calibration.',
    ],
  },
  {
    subject: 'Introduction',
    begins: 'us',
    turns: [
      'We met at the fair in Seattle and talked about your {place}. You said that reading it by hand takes an hour a day. May I show you how others do it?',
      'I remember. Next week is full, the week after is fine.',
      'Then I suggest {weekday} at two. Half an hour is enough.',
    ],
  },
  {
    subject: 'Calibration in spring',
    begins: 'us',
    turns: [
      'The yearly calibration is due in eight weeks. Would {weekday} mornings suit the {place}?',
      'Mornings are bad, the trucks leave then. After one, please.',
      'After one it is. The engineer will need about three hours.',
    ],
  },
  {
    subject: 'Two offers to compare',
    begins: 'them',
    turns: [
      'I have a cheaper offer on my desk. Why should we pay {price}?',
      'Ask them whether the certificate covers the whole chain, probe and logger together. Ours does, and your auditor will ask.',
      'They say it covers the probe only. Let us talk on {weekday}.',
    ],
  },
  {
    subject: 'Door of the {place}',
    begins: 'them',
    turns: [
      'How long does the door of the {place} stand open on a normal day? My boss doesn’t believe me.',
      'Four hours and ten minutes on an average weekday. The chart by hour is attached.',
      'Now he does.',
    ],
  },
  {
    subject: 'Your order of {count} sensors',
    begins: 'them',
    turns: [
      'Please take this as our order: {count} sensors at {price}, delivery before the end of the month.',
      'Thank you! The confirmation is attached. We ship on {weekday}.',
    ],
  },
  {
    subject: 'Access for a new colleague',
    begins: 'them',
    turns: [
      'Our new quality manager starts on {weekday}. Can she see the readings and change nothing?',
      'She can. An invitation goes out to her that morning.',
    ],
  },
  {
    subject: 'Network in the {place}',
    begins: 'them',
    turns: [
      'There is no network in the {place}, the walls are too thick. Is that the end of it?',
      'Not at all. The loggers keep three weeks of readings themselves, and a gateway at the door collects them.',
    ],
  },
];

/** What nobody filed: machines and lists that write to the user. */
export const notices: readonly (readonly [from: string, address: string, subject: string, text: string])[] = [
  [
    'Nordhaul Freight',
    'notice@nordhaul.example',
    'Freight notice: pallet arrives Monday',
    'Your pallet of 3 boxes, 41 kg, is planned for Monday between 9 and 12.',
  ],
  [
    'Cold Chain Weekly',
    'editor@coldchainweekly.example',
    'This week: what the new rules ask of small stores',
    'Five pages that your auditor will have read by Monday.',
  ],
  ['Seattle Trade Fair', 'team@seattlefair.example', 'Your stand for next year', 'Stand 114 is held for you until the end of the month.'],
  ['Quayside Office', 'rent@quayside.example', 'Lift out of order on Tuesday', 'The lift in house B is serviced on Tuesday from 7 to 11.'],
];

export const calls: readonly (readonly [subject: string, outcome: string])[] = [
  ['Call about the {place}', 'Wants a second probe near the door, asks for a price by {weekday}'],
  ['Call: who decides', 'Operations decides, purchasing buys. Finance only looks at the total.'],
  ['Check-in after the installation', 'All {count} loggers report. The night shift asks for a shorter alarm text.'],
  ['Renewal call', 'Happy with the service, wants one invoice a site'],
  ['Call back about the quote', 'Budget stands, date of the start still open'],
];

export const meetings: readonly string[] = [
  'Walk through the {place}',
  'Demo of the alarms',
  'Quarterly review',
  'Plan of the rollout',
  'Training for the night shift',
];

export const tasks: readonly string[] = [
  'Send the certificates',
  'Send the quote for {count} loggers',
  'Ask about the start date',
  'Book the calibration visit',
  'Answer the security questions',
  'Send the data sheet',
];

export const notes: readonly string[] = [
  'The {place} is read by hand at six and at six. Takes an hour a day and nobody likes it.',
  'Decides in pairs: operations looks at the alarms, purchasing at the price.',
  'Had an outage in August, {price} of goods thrown away. That is the argument.',
  'Budget is set in {month}. Before that nothing moves.',
  'Uses paper logs for the auditor. The certificate matters more than the price.',
  'New plant planned near {city}, {count} rooms. Ask again after the summer.',
  'Prefers the phone to mail, best after two.',
];
