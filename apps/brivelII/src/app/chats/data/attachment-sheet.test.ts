/*
 * Tests that a photo from the camera ends up among the pending files of the chat for which the
 * camera was opened. The helper signs in and replaces the camera's methods, the alerts and the
 * navigation, so that each test decides what the camera returns or restores. The first test calls
 * the helper twice, and the second call plays the app after a restart.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { Subject } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { AttachmentSheetService } from './attachment-sheet.service';

const photo = new File(['photo'], 'photo.jpg', { type: 'image/jpeg' });

// Storage is cleared once per test and not in `start`, so a second `start` still finds what the
// first one stored.
beforeEach(() => {
  localStorage.clear();
  vi.stubGlobal(
    'URL',
    Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL: () => {} }),
  );
});

/** Starts the app with a camera that returns the given photos. */
async function start(takePhoto: () => Promise<File[]>) {
  const restored = new Subject<File[]>();
  const requestPermissions = vi.fn(async () => true);
  await signIn('Noor Haddad');
  Object.assign(TestBed.inject(CameraService), { restoredPhotos: restored, requestPermissions, takePhoto });
  const shown = { present: vi.fn(), onDidDismiss: vi.fn() };
  const alerts = vi.spyOn(TestBed.inject(AlertsService), 'create').mockResolvedValue(shown as never);
  const opened = vi.spyOn(TestBed.inject(Router), 'navigateByUrl').mockResolvedValue(true);
  const sheet = TestBed.inject(AttachmentSheetService);
  // This must run before a test emits photos, because a Subject doesn't replay them to later
  // subscribers.
  sheet.restorePhotos();
  const files = () => TestBed.inject(AttachmentPickerService).pendingFiles.value.map(({ ids }) => ids);
  return { sheet, files, alerts, opened, restored, requestPermissions };
}

it('adds a photo to its chat if the device closed the app while it was taken', async () => {
  // The promise never settles, like a camera that is still open when the app is closed. So
  // `openCamera` can't be awaited here.
  const before = await start(() => new Promise(() => {}));
  void before.sheet.openCamera({ currentChatId: 7 });
  await vi.waitFor(() => expect(before.requestPermissions).toHaveBeenCalled());

  const after = await start(async () => []);
  after.restored.next([photo]);
  await vi.waitFor(() => expect(after.opened).toHaveBeenCalledWith('/app/chats/open/7'));
  expect(after.files()).toEqual([{ currentChatId: 7 }]);
  // No camera was opened since the first restored photo, so a second one has no chat to go to and
  // the list stays at one.
  after.restored.next([photo]);
  await Promise.resolve();
  expect(after.files()).toHaveLength(1);
});

it('says that a permission is missing, but still opens the camera', async () => {
  const { sheet, files, alerts, requestPermissions } = await start(async () => [photo]);
  requestPermissions.mockResolvedValue(false);
  await sheet.openCamera({ currentChatId: 7 });
  expect(alerts).toHaveBeenCalledWith(expect.objectContaining({ header: 'attach.limited' }));
  expect(files()).toHaveLength(1);
});
