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

/** Keeps on the device what was written for the website and couldn't be saved, until it is. */
@Injectable({ providedIn: 'root' })
export class UnsavedPagesService {
  private readonly alerts = inject(AlertsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  /** `before` is the text that the site has, and `record` its page. */
  async keep({ page, layout }: Written, before: string, record?: SitePage): Promise<void> {
    const row = { uuid: page.uuid, page, layout, before, record };
    await this.store.updateStore({ collectionName: StoreCollection.UNSAVED_PAGES, row });
  }

  async forget({ uuid }: SitePage): Promise<void> {
    await this.store.removeRows(StoreCollection.UNSAVED_PAGES, [uuid]);
  }

  /**
   * What was kept of a page, together with what others wrote there since. When they wrote the same part anew, the person
   * decides.
   */
  async restore({ page, layout }: Written): Promise<Written | undefined> {
    // Without a store on this device nothing was kept.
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
    // What others have changed of the page itself stays: a webmaster may have made it live.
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

/** The words of a page, without the marks of who writes it. */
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
