import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, linkedSignal, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { FeatureState } from '@common/site-features';
import type { WebsiteFeature } from '@common/wire/website';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ReelRowComponent } from '../components/reel-row.component';
import { SiteHeadComponent } from '../components/site-head.component';
import { featuresIn, REEL } from '../data/featured';
import { PromoteService } from '../data/promote.service';
import { PublishService } from '../data/publish.service';
import { pageFinder, reelItem } from '../website.screens';

type Tab = 'active' | 'default' | 'requests';

/** Manages the featured items on the home page, and the members' requests. */
@Component({
  selector: 'app-reels',
  imports: [
    ionic,
    LoadingStateComponent,
    NgTemplateOutlet,
    ReelRowComponent,
    RouterLink,
    SiteHeadComponent,
    TranslatePipe,
  ],
  templateUrl: './reels.page.html',
  styles: `
    ion-segment-button span {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    summary {
      min-block-size: var(--touch);
      padding-block: var(--space-3);
      color: var(--ink-soft);
      cursor: pointer;
    }
  `,
})
export class ReelsPage {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly modals = inject(ModalService);
  private readonly promotes = inject(PromoteService);
  private readonly publishing = inject(PublishService);

  protected readonly maxShownItems = REEL;
  protected readonly tabs: Tab[] = ['active', 'default', 'requests'];
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly canMembersRequest = computed(
    () => !!this.club().sitesData?.sitesContent?.promotedContent,
  );
  protected readonly features = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: async () => {
      const features = await this.promotes.allFeatures();
      // Load the members who sent the requests. Their names appear as soon as they are known.
      for (const id of new Set(features.map(({ userAccountId }) => userAccountId))) {
        void this.addressBook.getMissingContact(id);
      }
      return features;
    },
  });
  protected readonly active = this.featuresWithState('live');
  protected readonly expired = this.featuresWithState('expired');
  protected readonly defaults = this.featuresWithState('default');
  protected readonly requests = this.featuresWithState('requested');
  protected readonly denied = this.featuresWithState('denied');
  /** If there are open requests, their tab is shown first. */
  protected readonly tab = linkedSignal<{ isKnown: boolean; waits: boolean }, Tab>({
    source: () => ({ isKnown: this.features.hasValue(), waits: this.requests().length > 0 }),
    computation: ({ waits }, last) => {
      if (last?.source.isKnown) return last.value;
      return waits ? 'requests' : 'active';
    },
  });

  protected changeTabs(name: unknown): void {
    const tab = this.tabs.find((one) => one === name);
    if (tab) {
      this.tab.set(tab);
    }
  }

  protected async showDetailedInfo(reel: WebsiteFeature): Promise<void> {
    await this.modals.open(reelItem, { reel }, { id: 'requested-item', cssClass: 'requested-item' });
    this.features.reload();
  }

  /** Features a page of the website, for a limited time or permanently. */
  protected async featurePage(isDefault: boolean): Promise<void> {
    const page = await this.modals.open(
      pageFinder,
      {},
      { id: 'page-finder', cssClass: 'modal-fullscreen-center' },
    );
    if (!page) return;
    const { userAccountId } = this.account.getCurrentUser();
    const reel: WebsiteFeature = {
      websiteFeatureId: -1,
      dravoVoucherId: this.club().dravoVoucherId,
      userAccountId,
      managerId: userAccountId,
      requested: Date.now(),
      title: page.title,
      subtext: page.description,
      message: '',
      contentType: 'article',
      pageUrl: page.url,
      imageUrl: page.bannerImageUrl ?? '',
      activated: -1,
      denied: -1,
      expiry: -1,
      defaultOrderIndex: isDefault ? 1 + Math.max(-1, ...this.defaults().map(orderIndexOf)) : -1,
    };
    await this.showDetailedInfo(reel);
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    const ordered = detail.complete([...this.defaults()]) as WebsiteFeature[];
    void this.saveReels.run(
      ordered.flatMap((reel, place) =>
        orderIndexOf(reel) === place ? [] : [{ ...reel, defaultOrderIndex: place }],
      ),
    );
  }

  /** Removes a permanent item, which is listed as expired afterwards. */
  protected deleteDefault(reel: WebsiteFeature): void {
    const now = Date.now();
    void this.saveReels.run([
      { ...reel, defaultOrderIndex: -1, denied: -1, activated: reel.requested, expiry: now },
    ]);
  }

  protected readonly saveReels = new Task(async (changed: WebsiteFeature[]) => {
    const before = this.features.value() ?? [];
    const find = (id: number) => changed.find(({ websiteFeatureId }) => websiteFeatureId === id);
    this.features.set(before.map((reel) => find(reel.websiteFeatureId) ?? reel));
    try {
      for (const reel of changed) {
        const known = before.find(({ websiteFeatureId }) => websiteFeatureId === reel.websiteFeatureId);
        await this.promotes.requestFeature(reel, known);
      }
    } catch (error) {
      this.features.reload();
      throw error;
    }
  });

  protected async republishReel(): Promise<void> {
    await this.publishing.publishUnqiuePartial('partials%2FpromoFeed.ejs');
  }

  protected showMoreInfo(tap: Event): void {
    const heading = 'website.reels.queued';
    void this.moreInfo.moreInfo(tap, { heading, message: 'website.reels.queuedMore' });
  }

  private featuresWithState(state: FeatureState) {
    return computed(() => featuresIn(state, this.features.hasValue() ? this.features.value() : []));
  }
}

const orderIndexOf = ({ defaultOrderIndex = -1 }: WebsiteFeature) => defaultOrderIndex;
