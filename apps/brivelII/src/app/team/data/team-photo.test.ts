/*
 * Runs a photo change on a signed-in test device, with the cropper, the consent question and the
 * upload replaced by spies. The cropper's spy also renames the team, which puts a colleague's
 * change between the start of the edit and the moment the new image is stored. The final record
 * must contain both changes.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { firstDefinedValue } from '@common/loadable';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { TeamPhotoService } from './team-photo.service';

it('keeps what a colleague changes in a team while somebody chooses its photo', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const labels = TestBed.inject(ContactLabelService);
  device.enter('saltmarsh');
  // The timers are fake, so time passes only when the test advances it.
  await vi.advanceTimersByTimeAsync(7000);
  const team = (await firstDefinedValue(labels.allContactLabels)).find(
    ({ name }) => name === 'Women’s 2nds',
  )!;
  vi.spyOn(TestBed.inject(CropperService), 'chooseAndCropPicture').mockImplementation(async () => {
    await labels.mergeContactLabels([{ ...team, name: 'Second team' }]);
    return { imageData: 'picture' };
  });
  // The person agrees to publish the photo.
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  vi.spyOn(TestBed.inject(CropDeliveryService), 'uploadTeamImage').mockResolvedValue('teams/new.png');
  // This copy still has the old name. Storing it as it is would undo the rename.
  await TestBed.inject(TeamPhotoService).editPhoto(
    { ...team, imageUrl: '' },
    document.createElement('input'),
  );
  // Read the team again, because the earlier object doesn't receive the merged changes.
  const latest = (await labels.allContactLabelsAsMap()).get(team.contactLabelId);
  expect(latest).toMatchObject({ name: 'Second team', imageUrl: 'teams/new.png' });
});
