/*
 * Checks that the bank-check page's repeated status requests end with the page: after it is
 * destroyed, the count of calls stays at two.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { CardProviderService } from '../data/card-provider.service';
import { BankCheckPage } from './bank-check.page';

it('stops asking the provider when the user has closed the page', async () => {
  vi.useFakeTimers();
  // Each answer arrives 500 ms after its call on the fake clock, so it only comes while the test
  // advances the timers.
  const retrieve = vi.fn(() => new Promise((answer) => setTimeout(answer, 500, { status: 'unknown' })));
  TestBed.configureTestingModule({
    providers: [{ provide: CardProviderService, useValue: { checkIntent: retrieve } }],
  });
  TestBed.overrideComponent(BankCheckPage, { set: { template: '', imports: [] } });
  const page = TestBed.createComponent(BankCheckPage);
  Object.assign(page.componentInstance, { intent: () => ({}) });
  await vi.advanceTimersByTimeAsync(2700);
  expect(retrieve).toHaveBeenCalledTimes(2);
  page.destroy();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(retrieve).toHaveBeenCalledTimes(2);
});
