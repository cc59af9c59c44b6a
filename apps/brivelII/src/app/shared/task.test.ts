/*
 * Checks how a task reports failures and what happens to requests that arrive during a run. Fake
 * timers replace the real ones before each test, so nothing delayed happens until the test
 * advances the clock. The language service returns the key itself, so expectations name keys
 * instead of translated text.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { Task } from './task';

const presentToast = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  // The mock is shared by all tests. Without the reset, toasts from an earlier test would be
  // counted again.
  presentToast.mockReset();
  TestBed.configureTestingModule({
    providers: [
      { provide: ToastService, useValue: { presentToast } },
      { provide: LanguageService, useValue: { text: (key: string) => key } },
    ],
  });
});

const failing = (error: Error) =>
  TestBed.runInInjectionContext(() => new Task<void>(() => Promise.reject(error)));

it.each([
  ["the server's refusal", new RequestError('Not today'), 'Not today'],
  ['a timeout', new TimeOutError('Too long'), 'Too long'],
  ['nothing after a switch to another club', new RequestError('Wrong club', 'club'), undefined],
])('shows %s', async (_, error, said) => {
  await failing(error).run();
  await vi.advanceTimersByTimeAsync(1000);
  // Comparing the whole call list also catches a second toast or an extra argument.
  expect(presentToast.mock.calls).toEqual(said ? [[said]] : []);
});

it('shows no toast if the template shows the error', async () => {
  const task = failing(new RequestError('Not today'));
  await task.run();
  // Reading the error signal stands for the template here. The same error without this read leads
  // to a toast in the table above.
  expect(task.error()).toBe('Not today');
  await vi.advanceTimersByTimeAsync(1000);
  expect(presentToast).not.toHaveBeenCalled();
});

it('shows a general message for an unexpected error, and throws it again', async () => {
  const task = failing(new TypeError('x is undefined'));
  await expect(task.run()).rejects.toThrow(TypeError);
  await vi.advanceTimersByTimeAsync(1000);
  expect(presentToast).toHaveBeenCalledWith('platform.failed');
  expect(task.running()).toBe(false);
});

// 'club' takes 100 ms. 'ignored' is dropped because a run is active, and 'personal' replaces the
// waiting 'vimbly'.
it('waits for the current run, and then only runs the latest request', async () => {
  const done: string[] = [];
  const task = TestBed.runInInjectionContext(
    () =>
      new Task(async (list: string) => {
        await new Promise((later) => setTimeout(later, 100));
        done.push(list);
      }),
  );
  void task.run('club');
  void task.run('ignored');
  void task.runLatest('vimbly');
  void task.runLatest('personal');
  await vi.advanceTimersByTimeAsync(1000);
  expect(done).toEqual(['club', 'personal']);
});
