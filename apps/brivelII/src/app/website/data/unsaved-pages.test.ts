/*
 * Checks how changes stored on the device are merged with the page as it is on the site now. The
 * fake store holds one row, whose text was "old" before the edit and "mine" after it, and each
 * case varies the text on the site. The answer to the question decides whether the stored row is
 * used or removed.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import type { PageLayout, SitePage } from '@common/wire/website';
import { expect, it, vi } from 'vitest';
import { serializeText, UnsavedPagesService } from './unsaved-pages.service';

/** Creates a page with one block for each paragraph. */
const written = (text: string): PageLayout => {
  // Blocks at the same place get the same id in each text, so two versions of a block differ just
  // in `blockData`.
  const blocks = text
    .split('|')
    .map((blockData, place) => ({ id: `block-${place}`, type: 'TEXT' as const, blockData }));
  return { layout: 'News', authorId: 1, subPages: [{ id: 'a', menuText: '', blocks }] };
};
const record = { uuid: 'report', title: 'Old', data: { isDraft: true } } as SitePage;
/** Somebody else has made the page live in the meantime. */
const page = { ...record, data: { isDraft: false } } as SitePage;

// The columns are the end of the test's name, the text on the site, the number of questions and
// the restored text.
it.each([
  ['if the text on the site is unchanged', 'old', 0, 'mine'],
  ['if only the title was not saved', 'mine', 0, 'mine'],
  ['together with text that others have added', 'old|theirs', 0, 'mine|theirs'],
  ['after a question if others have changed the same text', 'theirs', 1, 'mine'],
  ['only if the person doesn’t prefer the other text', 'theirs', 1, undefined],
])('restores unsaved changes %s', async (_, onSite, questions, result) => {
  const row = { uuid: 'report', page: { ...record, title: 'New' }, record, layout: written('mine') };
  const store = {
    getCollectionData: async () => [{ ...row, before: serializeText(written('old')) }],
    removeRows: vi.fn(async () => []),
  };
  // An `undefined` result stands for choosing the other person's version.
  const confirm = vi.fn(async () => !!result);
  TestBed.configureTestingModule({
    providers: [
      { provide: StoreWorkerAdapterService, useValue: store },
      { provide: AlertsService, useValue: { confirm } },
      { provide: ToastService, useValue: { presentToast: vi.fn() } },
    ],
  });
  const back = await TestBed.inject(UnsavedPagesService).restoreChanges({ page, layout: written(onSite) });
  expect(confirm).toHaveBeenCalledTimes(questions);
  expect(back && serializeText(back.layout)).toBe(result && serializeText(written(result)));
  expect(back?.page.title).toBe(result && 'New');
  // The title comes from the stored page, but the live state from the site's page.
  expect(back?.page.data.isDraft).toBe(result && false);
  // Restored changes stay in the store, because they are still unsaved.
  expect(store.removeRows).toHaveBeenCalledTimes(result ? 0 : 1);
});
