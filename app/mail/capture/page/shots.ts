import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'clips', call: ['goPanel', 'clips'] },
  {
    name: 'capture-chooser',
    call: ['_zvSelCapShow', { text: 'Greta Lindholm\nPlant manager\nTarn Ice Works LLC\ngreta@tarn.example\n(503) 555-0142' }],
  },
  {
    name: 'capture',
    call: [
      '_captureOpen',
      { text: 'Ann Lee\nBuyer, Marsvik Seafood\nann@marsvikseafood.example', sourceTitle: 'A signature', autoExtract: true },
    ],
  },
];
