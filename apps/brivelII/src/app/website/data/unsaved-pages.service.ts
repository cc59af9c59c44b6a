import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { PageLayout, SitePage, SubPage } from '@common/wire/website';

interface Written {
  page: SitePage;
  layout: PageLayout;
}

/** Stores unsaved changes of the website's pages on the device until they are saved. */
@Injectable({ providedIn: 'root' })
export class UnsavedPagesService {
  private readonly alerts = inject(AlertsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  /** `before` is the published text, and `record` the page on the server. */
  async keep({ page, layout }: Written, before: string, record?: SitePage): Promise<void> {
    const row = { uuid: page.uuid, page, layout, before, record };
    await this.store.updateStore({ collectionName: StoreCollection.UNSAVED_PAGES, row });
  }

  async forget({ uuid }: SitePage): Promise<void> {
    await this.store.removeRows(StoreCollection.UNSAVED_PAGES, [uuid]);
  }

  /**
   * Restores the stored changes of a page, and merges them with other people's changes. If both have changed the same
   * part, the person decides.
   */
  async restore({ page, layout }: Written): Promise<Written | undefined> {
    // Without a database on this device, nothing can be stored.
    const rows = await this.store.getCollectionData(StoreCollection.UNSAVED_PAGES).catch(() => []);
    const kept = rows.find(({ uuid }) => uuid === page.uuid);
    if (!kept) return undefined;

    const before = subPagesOf(kept.before);
    const mine = subPagesOf(textOf(kept.layout));
    const theirs = subPagesOf(textOf(layout));
    const isOurs = !hasConflict(before, mine, theirs);
    const isWanted =
      isOurs ||
      (await this.alerts.confirm(
        'website.editor.keptHeader',
        'website.editor.keptChanged',
        'website.editor.keptMine',
        'website.editor.keptTheirs',
      ));
    if (!isWanted) {
      await this.forget(page);
      return undefined;
    }

    if (isOurs) {
      void this.toasts.presentToast('website.editor.kept');
    }
    // Keep other people's changes of the page's record. For example, a webmaster may have made it live.
    const own = kept.record ? mergeChanges(kept.record, kept.page, page) : kept.page;
    const { title, description, bannerImageUrl, authorId, data } = own;
    const { videoFileName, authorId: writer } = kept.layout;
    const subPages = mergeChanges(before, mine, theirs);
    return {
      page: { ...page, title, description, bannerImageUrl, authorId, data: { ...page.data, ...data } },
      layout: { ...layout, subPages, videoFileName, authorId: writer },
    };
  }
}

/** The text of a page, without the marks that show who is editing it. */
export function textOf({ subPages }: PageLayout): string {
  return JSON.stringify(
    subPages.map(({ id, menuText, blocks }) => ({
      id,
      menuText,
      blocks: blocks.map((block) => ({ ...block, isBlockEdit: undefined })),
    })),
  );
}

const subPagesOf = (text: string) => JSON.parse(text) as SubPage[];
