/*
 * Runs photos through AttachmentPickerService after a test sign-in and checks what it uploads or
 * refuses. Methods and flags are replaced on the injected instances that the picker also uses, so
 * its own code runs around them. The first test follows a chat photo from selection to the
 * returned attachment, and the second stops at selection.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BackgroundUploader } from '@app/platform/data/background-uploader.service';
import { HttpService } from '@app/platform/data/http.service';
import { PlatformService } from '@app/platform/data/platform.service';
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
  // The transfer is already done and reports no progress, so the upload goes straight on.
  // removeFile calls cancel even after a finished upload, so the stub needs it.
  const send = (file: Blob) => {
    sizes.push(file.size);
    return { done: Promise.resolve(), progress: EMPTY, cancel: () => {} };
  };
  TestBed.inject(BackgroundUploader).send = send as never;

  const picker = TestBed.inject(AttachmentPickerService);
  // Only a JPEG of more than 400,000 bytes is compressed. The 5 bytes of "small" then replace
  // these 500,000 because they are fewer.
  const photo = new File(['x'.repeat(500_000)], 'photo.jpg', { type: 'image/jpeg' });
  picker.fileSelected({ currentChatId: 7 }, [photo]);
  // uploadAttachments takes just the files with this upload id. Without this step it would return
  // an empty list.
  picker.assignFilesToUpload({ currentChatId: 7 }, 1);
  const [sent] = await picker.uploadAttachments(1);
  expect([...sizes, sent?.fileSize]).toEqual([size, size]);
});

it('refuses photos that only Safari can show', async () => {
  await signIn('Noor Haddad');
  const showMessage = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue();
  const photos = [
    new File(['x'], 'pitch.heic', { type: 'image/heic' }),
    // Many computers don't know the type.
    new File(['x'], 'goal.HEIC'),
  ];
  const picker = TestBed.inject(AttachmentPickerService);
  expect(picker.fileSelected({ currentChatId: 7 }, photos)).toEqual([]);
  expect(JSON.stringify(showMessage.mock.lastCall)).toMatch(/pitch\.heic.*goal\.HEIC/);

  // findProblem reads isSafari for each file, so the same picker now accepts the photo.
  Object.assign(TestBed.inject(PlatformService), { isSafari: true });
  expect(picker.fileSelected({ currentChatId: 7 }, photos.slice(0, 1))).toHaveLength(1);
});
