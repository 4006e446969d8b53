import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { _sdBankFor, _sdNormalizeQuestions, questionBank, saveQuestionBank, SD_BANK_MAX } from '../shared/questions.ts';

export const answerQuestions: Answered[] = [
  answer(questionBank, {}, (_, app) => ({ ok: true, bank: _sdBankFor(app.loadConfig()) })),
  answer(saveQuestionBank, { bank: z.array(z.looseObject({})) }, async ({ bank }, app) => {
    const zevirQuestionBank = _sdNormalizeQuestions(bank, SD_BANK_MAX);
    await app.saveConfig({ zevirQuestionBank });
    return { ok: true, bank: zevirQuestionBank };
  }),
];
