import { TestBed } from '@angular/core/testing';
import { BackgroundUploader } from '@app/platform/data/background-uploader.service';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EMPTY, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { ImageCompressionService } from '../images/image-compression.service';
import { AttachmentPickerService } from './attachment-picker.service';

it.each([
  ['in a smaller size if the person wants fast uploads', true, 5],
  ['unchanged for everybody else', false, 500_000],
])('sends a photo %s', async (_case, quickUpload, size) => {
  vi.stubGlobal(
    'URL',
    Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL: () => {} }),
  );
  const device = await signIn('Noor Haddad');
  device.enter('saltmarsh');
  const account = TestBed.inject(UserAccountService);
  account.updateContactIsMe({ ...account.getCurrentUser(), brivelSettings: { quickUpload } });
  TestBed.inject(ImageCompressionService).compress = async () => new Blob(['small']);
  TestBed.inject(HttpService).post = (() => of({ address: '/storage' })) as never;
  const sizes: number[] = [];
  const send = (file: Blob) => {
    sizes.push(file.size);
    return { done: Promise.resolve(), progress: EMPTY, cancel: () => {} };
  };
  TestBed.inject(BackgroundUploader).send = send as never;

  const picker = TestBed.inject(AttachmentPickerService);
  const photo = new File(['x'.repeat(500_000)], 'photo.jpg', { type: 'image/jpeg' });
  picker.fileSelected({ currentChatId: 7 }, [photo]);
  picker.assignFilesToUpload({ currentChatId: 7 }, 1);
  const [sent] = await picker.uploadAttachments(1);
  expect([...sizes, sent?.fileSize]).toEqual([size, size]);
});
