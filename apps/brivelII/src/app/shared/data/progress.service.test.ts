import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { expect, it, vi } from 'vitest';
import { ProgressService } from './progress.service';

// Nothing is drawn here.
vi.mock('../components/progress-modal.component', () => ({ ProgressModalComponent: class {} }));

it('doesn’t hold the screen when there is no connection', async () => {
  const create = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { text: (key: string) => key } },
      { provide: ModalController, useValue: { create } },
    ],
  });
  TestBed.inject(LoaderService).isConnected = () => Promise.resolve(false);
  const work = vi.fn();
  await expect(TestBed.inject(ProgressService).each('Inviting', [1, 2], work)).rejects.toThrow(TimeOutError);
  expect(work).not.toHaveBeenCalled();
  expect(create).not.toHaveBeenCalled();
});

it.each([
  ['fails once the person leaves it without a connection', 'left', 1],
  ['goes on when something else closes its window', undefined, 2],
])('%s', async (_, data, done) => {
  let dismiss: (end: object) => void = () => undefined;
  const gone = new Promise<object>((resolve) => (dismiss = resolve));
  const modal = { present: async () => undefined, dismiss: async () => true, onDidDismiss: () => gone };
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { text: (key: string) => key } },
      { provide: ModalController, useValue: { create: async () => modal } },
    ],
  });
  const work = vi.fn(async () => {
    dismiss({ data });
    // The first one waits for an answer, which comes only if the connection is there.
    await new Promise((later) => (data ? undefined : setTimeout(later)));
  });
  const end = await TestBed.inject(ProgressService)
    .each('Inviting', [1, 2], work)
    .catch((error: unknown) => error);
  expect(work).toHaveBeenCalledTimes(done);
  expect(end).toEqual(data ? expect.any(TimeOutError) : true);
});
