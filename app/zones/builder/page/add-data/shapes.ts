import type { ComponentKind } from '#zones/hub/shared/component.ts';

export const shapeLabels: Readonly<Record<ComponentKind, string>> = {
  scorecard: 'Scorecard',
  summary: 'Text',
  table: 'Table',
  listing: 'Listing',
};
export const scopeLabels: Readonly<Record<string, string>> = {
  all: 'Every zone of this record',
  aud: 'Only sections for chosen readers',
  internal: 'Only zones for your own team',
};
