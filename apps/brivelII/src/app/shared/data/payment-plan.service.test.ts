/*
 * Checks the words that describe a product's instalments, using the app's own English texts and
 * message compiler, so a changed text in en.json can fail here too.
 */
import { TestBed } from '@angular/core/testing';
import { MessageFormatCompiler } from '@app/platform/data/message-format';
import { provideTranslateCompiler, provideTranslateService, TranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import en from '../i18n/en.json';
import { type Instalments, PaymentPlanService } from './payment-plan.service';

// After "then", the count leaves out the first payment: 3 instalments give 2 payments. Months in
// Date start at 0, so 2 stands for March.
it.each<[Partial<Instalments>, string]>([
  [{ instalmentCount: 1 }, ''],
  [{ instalmentCount: 3, instalmentCost: 0 }, ''],
  [{ instalmentCount: 12, cost: 10 }, '/month - for 12 months'],
  [{ instalmentCount: 2, instalmentPeriod: 1 }, ' then 1 payment of £10 - after a month'],
  [
    { instalmentCount: 3, instalmentPeriod: 2, instalmentPeriodType: 'WEEKS', instalmentCost: 12.5 },
    ' then 2 payments of £12.50 - every 2 weeks',
  ],
  [
    { instalmentCount: 2, displayOptions: { fixedInstalmentDates: [0, +new Date(2024, 2, 5, 12)] } },
    ' then 1 payment of £10 on 5 Mar 2024',
  ],
])('describes the plan %j', (plan, words) => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService({ compiler: provideTranslateCompiler(MessageFormatCompiler) })],
  });
  const translations = TestBed.inject(TranslateService);
  // Nothing waits for translations before the comparison below, so the texts have to be in place
  // first.
  translations.setTranslation('en', en);
  translations.use('en');
  // The fields of the plan come last and replace these defaults, so a row names only what differs.
  const product: Instalments = {
    instalmentCount: 12,
    instalmentCost: 10,
    instalmentPeriod: 1,
    instalmentPeriodType: 'MONTHS',
    cost: 120,
    ...plan,
  };
  expect(TestBed.inject(PaymentPlanService).describeInstalments(product, 'gbp')).toBe(words);
});
