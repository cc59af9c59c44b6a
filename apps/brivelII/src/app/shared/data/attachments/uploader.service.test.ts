/*
 * Checks which requests UploaderService sends for a file, what it makes of the replies and how it
 * fails, and also covers Base64 decoding and stored file names. setUp signs in and enters a club
 * before a test uses the uploader. Its file helper builds attachment records with 7 bytes of
 * content.
 */
import { TestBed } from '@angular/core/testing';
import { BROADCAST_CHAT_ID } from '@common/wire/chats';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { addTimeStampEscape } from './attachment-picker.service';
import { UploaderService } from './uploader.service';

async function setUp(name = 'Gwenllian Prys-Abercrombie') {
  const device = await signIn(name);
  device.enter('saltmarsh');
  const uploader = TestBed.inject(UploaderService);
  const file = (type: string) =>
    uploader.widgetFileToAttachment({ id: 'one', name: 'A file', type, data: new Blob(['content']) });
  return { device, uploader, file };
}

it('sends documents, photos and videos to the server with the right destination', async () => {
  const { device, uploader, file } = await setUp();
  const document = await uploader.setupAWSObj(file('application/pdf'), undefined, 1);
  expect(document.session).toMatchObject({ title: 'A file', sessionFolderId: 1 });
  const [asked] = device.asked('setupSessionUpload');
  expect(asked?.fields).toMatchObject({ sportCodeId: null, isClubDocs: true, fileSize: 7 });
  expect(uploader.prepUploadToS3(document, file('application/pdf'))).toMatchObject({
    contentType: 'SessionEntity',
    contentId: document.session?.sessionEntityId,
  });

  // The type is matched without regard to case, so this counts as a photo. The broadcast id comes
  // in as a folder id, but createSetUpRequest turns it into the conversation id and leaves the
  // folder undefined.
  await uploader.setupAWSObj(file('IMAGE/PNG'), undefined, BROADCAST_CHAT_ID);
  const { sportCodeId, isClubDocs, objectData } = device.asked('setUpAwsSketch')[0]?.fields ?? {};
  expect([sportCodeId, isClubDocs]).toEqual([-1, false]);
  expect(objectData).toMatchObject({ conversationId: BROADCAST_CHAT_ID, widgetFileId: 'one' });
  expect(objectData).not.toHaveProperty('sessionFolderId');
});

it('fails if the server refuses the request or if there is nothing to process', async () => {
  const { uploader, file } = await setUp('Wren Ito');
  const mine = uploader.setupAWSObj(file('application/pdf'), undefined, 1);
  await expect(mine).rejects.toThrow('attachments.setUpFailed');
  const picture = await uploader.setupAWSObj(file('image/png'));
  // resizeImages isn't async and throws before it returns a promise, so the call is wrapped in a
  // function instead of using rejects.
  expect(() => uploader.resizeImages('video/mp4', picture)).toThrow(
    'Trying to lambdaResizeImages mimeType video/mp4',
  );
  // The file isn't in the media storage yet.
  const sent = {
    id: 'one',
    name: 'clubs/1/a.png',
    type: 'image/png',
    data: new Blob(),
    brivelAttachment: file(''),
  };
  await expect(uploader.saveAndProcessSketch({ ...sent, setUpResult: picture })).rejects.toThrow(
    'hasn’t been uploaded completely',
  );
});

it('decodes Base64 with line breaks and with the start of a data URL', async () => {
  const { uploader } = await setUp();
  const text = btoa('We play on.');
  const broken = `data:text/plain;base64,${text.slice(0, 5)}\n${text.slice(5)}`;
  for (const given of [text, broken]) {
    // Slices of 4 split the 11 decoded characters into 4, 4 and 3, so this also covers a shorter
    // last slice.
    const blob = uploader.base64toBlob(given, 'text/plain', 4);
    expect([blob.size, blob.type]).toEqual([11, 'text/plain']);
  }
});

it('removes unsafe characters from the names of stored files', () => {
  // The last slash is in the closing b tag, so just "b>.final.pdf" is left. The extension is split
  // off, and ">." becomes one hyphen.
  expect(addTimeStampEscape('../../Señor <b>7</b>.final.pdf')).toMatch(/^b-final-\d+\.pdf$/);
  // The emoji turns into a hyphen, which isn't empty, so the name doesn't fall back to "file".
  expect(addTimeStampEscape('C:\\photos\\🌧.JPG')).toMatch(/^[\w-]+-\d+\.JPG$/);
});
