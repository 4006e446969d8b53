import './index.ts';
import { expose, on } from '#core/page/handlers.ts';
import './analysis/section.ts';
import './companies.css';
import * as handlers from './handlers.ts';
import './news/section.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The company card shows its form, or the list of fields to choose from. */
    readonly _coEdit: boolean;
    readonly _coFieldsManage: boolean;
    /** The tech stack card shows its form. */
    _techEdit: boolean;
  }
}
expose(handlers);
Object.defineProperties(window, {
  _coEdit: { get: () => on._cardEditing('company_details') === 'fields' },
  _coFieldsManage: { get: () => on._cardEditing('company_details') === 'choice' },
  _techEdit: {
    get: () => on._cardEditing('tech_stack') !== undefined,
    set(edit: boolean) {
      if (edit) on._cardEditExpand(['tech_stack']);
      else on._cardEditShrink(['tech_stack']);
    },
  },
});
