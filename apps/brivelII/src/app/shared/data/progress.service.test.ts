import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { expect, it, vi } from 'vitest';
import { ProgressService } from './progress.service';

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
