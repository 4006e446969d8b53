/** Ways to write one mail, for the user to choose from. */
export const takes: readonly (readonly [label: string, how: string])[] = [
  ['Short and direct', 'Three sentences at most, straight to the point.'],
  ['Warm and personal', 'Warm, and about them before anything else.'],
  ['A new angle', 'Open with another reason to talk than the present draft has.'],
];
