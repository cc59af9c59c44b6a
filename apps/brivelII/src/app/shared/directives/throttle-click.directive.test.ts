import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { ThrottleClickDirective } from './throttle-click.directive';

it('emits only one click for several quick taps', () => {
  const directive = TestBed.runInInjectionContext(() => new ThrottleClickDirective());
  const pay = vi.fn();
  directive.debounceClick.subscribe(pay);
  const tap = (timeStamp: number) =>
    directive['emitUnlessTooSoon'](
      Object.defineProperty(new Event('click'), 'timeStamp', { value: timeStamp }),
    );

  for (const at of [10, 200, 1900]) {
    tap(at);
  }
  expect(pay).toHaveBeenCalledTimes(1);
  tap(2100);
  expect(pay).toHaveBeenCalledTimes(2);
});
