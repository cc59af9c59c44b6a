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
  ['what the server refused', new RequestError('Not today'), 'Not today'],
  ['that it took too long', new TimeOutError('Too long'), 'Too long'],
  ['nothing to who has left the club', new RequestError('Wrong club', 'club'), undefined],
])('says %s', async (_, error, said) => {
  await failing(error).run();
  await vi.advanceTimersByTimeAsync(1000);
  expect(presentToast.mock.calls).toEqual(said ? [[said]] : []);
});

it('says nothing twice that its template shows', async () => {
  const task = failing(new RequestError('Not today'));
  await task.run();
  expect(task.error()).toBe('Not today');
  await vi.advanceTimersByTimeAsync(1000);
  expect(presentToast).not.toHaveBeenCalled();
});

it('says that something failed, and lets a fault be reported', async () => {
  const task = failing(new TypeError('x is undefined'));
  await expect(task.run()).rejects.toThrow(TypeError);
  await vi.advanceTimersByTimeAsync(1000);
  expect(presentToast).toHaveBeenCalledWith('platform.failed');
  expect(task.running()).toBe(false);
});

it('runs anew for the latest wish, once what runs has ended', async () => {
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
