/*
 * Checks what a member finally reads when something from the app is shared. Each item goes through
 * `sharingText`, the italics step and the sanitiser before text and link path are compared, so a
 * fault in any of these steps fails the test. Attachments and the preview's orientation are
 * checked directly.
 */
import { sanitiseMessage } from '@app/platform/data/markup';
import { Environment } from '@common/environment';
import type { CustomPractice } from '@common/wire/club-folders';
import { expect, it } from 'vitest';
import { plainText, replaceItalicsIfNotUrlOrEmail } from './message-text';
import { itemAttachments, previewOfItem, type SharingItem, sharingText } from './sharing-item';

/**
 * Has neither `isQuickLink` nor `folderName`, so it is handled as a file.
 */
const drill = { customPracticeId: 5, title: 'Corners', imageSource: 'a/b.png' } as CustomPractice;

/** The message as members see it. */
function said(item: SharingItem) {
  // Puts the translation key into the text, so the expected words reveal which key was chosen.
  const words = (key: string, { sender, title }: Record<string, string>) => `${sender} ${key} ${title}`;
  const text = replaceItalicsIfNotUrlOrEmail(sharingText(item, 'Bo Li', words));
  const template = document.createElement('template');
  template.innerHTML = sanitiseMessage(text);
  return { text: plainText(text), path: template.content.querySelector('a')?.dataset['href'] };
}

// Link titles appear twice, first from `words` and then as the link's own text. Priority 3 is
// above 0, which selects `important`.
it.each<[string, SharingItem, string, string | undefined]>([
  [
    'a folder with the address for who reads it by mail',
    { folderName: 'Forms <b>', sessionFolderId: 7 },
    `Bo Li folder Forms <b> ${Environment.webHost}/app/club/documents/7`,
    '/app/club/documents/7',
  ],
  ['a file', drill, 'Bo Li file Corners', undefined],
  [
    'a page of the app',
    { isQuickLink: true, title: 'Lottery', helpLink: '/app/fundraising' },
    'Bo Li link Lottery Lottery',
    '/app/fundraising',
  ],
  [
    'what nobody should miss',
    { isQuickLink: true, title: 'Lottery', helpLink: '/app/fundraising', priority: 3 },
    'Bo Li important Lottery Lottery',
    '/app/fundraising',
  ],
])('describes %s', (_, item, text, path) => expect(said(item)).toEqual({ text, path }));

it('attaches a file, and shows whether it is portrait or landscape', () => {
  expect(itemAttachments(drill)).toMatchObject([{ contentType: 'CustomPractice', contentId: 5 }]);
  expect(itemAttachments({ folderName: 'Forms', sessionFolderId: 7 })).toEqual([]);
  // A square counts as portrait, because 4 <= 4.
  const shape = (width: number, height: number) => previewOfItem({ ...drill, width, height })?.isPortrait;
  expect([shape(3, 4), shape(4, 4), shape(4, 3)]).toEqual([true, true, false]);
});
