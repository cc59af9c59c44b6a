/*
 * Checks how a run over two items ends without a connection, or when the modal closes early. The
 * modal controller and the language service are replaced, but the loader service is the real
 * class, and its error type shows why a run failed.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { expect, it, vi } from 'vitest';
import { ProgressService } from './progress.service';

// This test needs no real modal.
vi.mock('../components/progress-modal.component', () => ({ ProgressModalComponent: class {} }));

it("fails immediately without a connection, and doesn't open the modal", async () => {
  const create = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { text: (key: string) => key } },
      { provide: ModalController, useValue: { create } },
    ],
  });
  TestBed.inject(LoaderService).isConnected = () => Promise.resolve(false);
  const work = vi.fn();
  await expect(TestBed.inject(ProgressService).runWithProgress('Inviting', [1, 2], work)).rejects.toThrow(
    TimeOutError,
  );
  expect(work).not.toHaveBeenCalled();
  expect(create).not.toHaveBeenCalled();
});

it.each([
  ['fails if the person stops waiting for the connection', 'left', 1],
  ['continues if something else closes the modal', undefined, 2],
])('%s', async (_, data, done) => {
  let dismiss: (end: object) => void = () => undefined;
  // Stays pending until the work calls `dismiss`, so the modal closes while the first item is
  // still running.
  const gone = new Promise<object>((resolve) => (dismiss = resolve));
  const modal = { present: async () => undefined, dismiss: async () => true, onDidDismiss: () => gone };
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { text: (key: string) => key } },
      { provide: ModalController, useValue: { create: async () => modal } },
    ],
  });
  const work = vi.fn(async () => {
    // Because `canStop` is false here, only 'left' counts as the person leaving. With undefined,
    // the service ignores the closed modal.
    dismiss({ data });
    // If the person stops, the first request never gets an answer.
    await new Promise((later) => (data ? undefined : setTimeout(later)));
  });
  const end = await TestBed.inject(ProgressService)
    .runWithProgress('Inviting', [1, 2], work)
    .catch((error: unknown) => error);
  // With 'left', the wait of 0 ms wins the race against the unanswered request, so the second item
  // never starts.
  expect(work).toHaveBeenCalledTimes(done);
  expect(end).toEqual(data ? expect.any(TimeOutError) : true);
});
