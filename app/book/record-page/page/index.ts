import './page-state.ts';
