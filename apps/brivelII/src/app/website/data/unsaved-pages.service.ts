import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { PageLayout, SitePage, SubPage } from '@common/wire/website';

interface EditedPage {
  page: SitePage;
  layout: PageLayout;
}

/** Stores unsaved changes of the website's pages on the device until they are saved. */
@Service()
export class UnsavedPagesService {
  private readonly alerts = inject(AlertsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  /**
   * Stores a page with unsaved changes. `before` is the text without these changes, and `record` the page's record on
   * the server.
   */
  async storeChanges({ page, layout }: EditedPage, before: string, record?: SitePage): Promise<void> {
    const row = { uuid: page.uuid, page, layout, before, record };
    await this.store.updateStore({ collectionName: StoreCollection.UNSAVED_PAGES, row });
  }

  async removeChanges({ uuid }: SitePage): Promise<void> {
    await this.store.removeRows(StoreCollection.UNSAVED_PAGES, [uuid]);
  }

  /**
   * Restores the stored changes of a page, and merges them with other people's changes. If both have changed the same
   * part of the text, the person decides whose version to keep.
   */
  async restoreChanges({ page, layout }: EditedPage): Promise<EditedPage | undefined> {
    // Without a database on this device, no changes were stored.
    const storedPages = await this.store.getCollectionData(StoreCollection.UNSAVED_PAGES).catch(() => []);
    const stored = storedPages.find(({ uuid }) => uuid === page.uuid);
    if (!stored) return undefined;

    const before = parseSubPages(stored.before);
    const mine = parseSubPages(serializeText(stored.layout));
    const theirs = parseSubPages(serializeText(layout));
    if (hasConflict(before, mine, theirs)) {
      const keepsMine = await this.askWhoseVersionToKeep();
      if (!keepsMine) {
        await this.removeChanges(page);
        return undefined;
      }
    } else {
      void this.toasts.presentToast('website.editor.kept');
    }

    // Keep other people's changes of the page's record. For example, a webmaster may have made it live.
    const myPage = stored.record ? mergeChanges(stored.record, stored.page, page) : stored.page;
    const { title, description, bannerImageUrl, authorId } = myPage;
    const data = { ...page.data, ...myPage.data };
    const subPages = mergeChanges(before, mine, theirs);
    const { videoFileName, authorId: textAuthorId } = stored.layout;
    return {
      page: { ...page, title, description, bannerImageUrl, authorId, data },
      layout: { ...layout, subPages, videoFileName, authorId: textAuthorId },
    };
  }

  /** Returns true if the person wants to keep their own version, and false for the other person's version. */
  private askWhoseVersionToKeep(): Promise<boolean> {
    return this.alerts.confirm(
      'website.editor.keptHeader',
      'website.editor.keptChanged',
      'website.editor.keptMine',
      'website.editor.keptTheirs',
    );
  }
}

/** The text of a page, without the marks that show who is editing it. */
export function serializeText({ subPages }: PageLayout): string {
  return JSON.stringify(
    subPages.map(({ id, menuText, blocks }) => ({
      id,
      menuText,
      blocks: blocks.map((block) => ({ ...block, isBlockEdit: undefined })),
    })),
  );
}

const parseSubPages = (text: string) => JSON.parse(text) as SubPage[];
