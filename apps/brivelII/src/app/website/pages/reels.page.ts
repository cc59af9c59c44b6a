/*
 * Loads the club's featured items and splits them by state into computed lists, from which the
 * tabs are filled. Opening an item or featuring a page goes through the reelItem modal, and the
 * list is reloaded when that closes. Reordering or removing permanent items skips the modal:
 * saveReels puts the changes into the loaded list first and then sends them one by one. Because
 * the lists are all derived from the one resource, replacing its value updates every tab.
 */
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
import { featuresWithStatus, MAX_FEATURES } from '../data/featured';
import { PromoteService } from '../data/promote.service';
import { PublishService } from '../data/publish.service';
import { pageFinder, reelItem } from '../website.screens';

type Tab = 'active' | 'default' | 'requests';

/** The server's value for ids, times and positions that aren't set. */
const NOT_SET = -1;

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

  protected readonly maxShownItems = MAX_FEATURES;
  protected readonly tabs: Tab[] = ['active', 'default', 'requests'];
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * A club whose settings have no promotedContent counts as not allowing requests.
   */
  protected readonly canMembersRequest = computed(
    () => !!this.club().sitesData?.sitesContent?.promotedContent,
  );
  /**
   * The loader runs again when the club changes. An empty club becomes undefined, and a resource
   * whose params are undefined doesn't load.
   */
  protected readonly features = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: async () => {
      const features = await this.promotes.loadAllFeatures();
      // Isn't awaited, so the items appear without waiting for the names of the members.
      this.loadRequesters(features);
      return features;
    },
  });
  protected readonly active = this.featuresWithState('live');
  protected readonly expired = this.featuresWithState('expired');
  protected readonly defaults = this.featuresWithState('default');
  protected readonly requests = this.featuresWithState('requested');
  protected readonly denied = this.featuresWithState('denied');
  /** If there are open requests, their tab is shown first. */
  protected readonly tab = linkedSignal<{ isLoaded: boolean; hasRequests: boolean }, Tab>({
    // The load state is part of the source because an empty list of requests means nothing before
    // loading has finished.
    source: () => ({ isLoaded: this.features.hasValue(), hasRequests: this.requests().length > 0 }),
    computation: ({ hasRequests }, previous) => {
      // The choice is made until the first loaded result, and kept from then on. Before loading
      // the tab is "active"; if two requests then arrive, it becomes "requests". When the last
      // request is handled later, the person stays on the tab where they are.
      const wasAlreadyLoaded = previous?.source.isLoaded;
      if (wasAlreadyLoaded) return previous.value;
      return hasRequests ? 'requests' : 'active';
    },
  });

  /** Loads the members who sent the requests. Their names appear as soon as they are loaded. */
  private loadRequesters(features: WebsiteFeature[]): void {
    // The set makes sure that a member with several items is looked up once.
    const requesterIds = new Set(features.map(({ userAccountId }) => userAccountId));
    for (const requesterId of requesterIds) {
      void this.addressBook.getMissingContact(requesterId);
    }
  }

  protected changeTabs(tabName: unknown): void {
    // The tab name comes from an event as an unknown value. Searching the known tabs gives it the
    // right type and ignores anything else.
    const selectedTab = this.tabs.find((tab) => tab === tabName);
    if (selectedTab) {
      this.tab.set(selectedTab);
    }
  }

  protected async showDetailedInfo(reel: WebsiteFeature): Promise<void> {
    await this.modals.open(reelItem, { reel }, { id: 'requested-item', cssClass: 'requested-item' });
    // Reloads whatever the result, since the item may have been changed, declined or removed in
    // the modal.
    this.features.reload();
  }

  /** Features a page of the website, for a limited time or permanently. */
  protected async featurePage(isPermanent: boolean): Promise<void> {
    const modalStyle = { id: 'page-finder', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(pageFinder, {}, modalStyle);
    // Without a page, the finder was dismissed and nothing is created.
    if (!page) return;

    // Places the new item after the last permanent one: positions 0, 1 and 2 lead to 3. Including
    // NOT_SET makes an empty list give -1, so the first item gets 0. Math.max without arguments
    // would give -Infinity.
    const lastOrderIndex = Math.max(NOT_SET, ...this.defaults().map(orderIndexOf));
    const { userAccountId } = this.account.getCurrentUser();
    // A draft that exists only in memory. It is stored if the person confirms it in the modal,
    // where its id of -1 marks it as new.
    const reel: WebsiteFeature = {
      websiteFeatureId: NOT_SET,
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
      activated: NOT_SET,
      denied: NOT_SET,
      expiry: NOT_SET,
      defaultOrderIndex: isPermanent ? lastOrderIndex + 1 : NOT_SET,
    };
    await this.showDetailedInfo(reel);
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    // Ionic moves the item within the array it receives and ends the drag, so it is given a copy
    // of the computed list.
    const reorderedReels = detail.complete([...this.defaults()]) as WebsiteFeature[];
    // Keeps just the items whose stored position differs from their new one. Swapping the last two
    // of three items saves two of them; moving the last one to the top saves all three.
    const movedReels = reorderedReels.filter((reel, index) => orderIndexOf(reel) !== index);
    const changedReels = movedReels.map((reel) => ({
      ...reel,
      defaultOrderIndex: reorderedReels.indexOf(reel),
    }));
    void this.saveReels.run(changedReels);
  }

  /** Removes a permanent item, which is listed as expired afterwards. */
  protected deleteDefault(reel: WebsiteFeature): void {
    // Clearing the position takes the item off the permanent list. It gets its request time as
    // start and now as end, so that it has a complete period in the past.
    const expiredReel = {
      ...reel,
      defaultOrderIndex: NOT_SET,
      denied: NOT_SET,
      activated: reel.requested,
      expiry: Date.now(),
    };
    void this.saveReels.run([expiredReel]);
  }

  protected readonly saveReels = new Task(async (changedReels: WebsiteFeature[]) => {
    // Taken before the list is changed, because each request below also needs the version from
    // before the edit.
    const previousReels = this.features.value() ?? [];
    // Shows the result at once, for example the new order after a drag, while the requests are
    // still running.
    this.features.set(previousReels.map((reel) => findVersionOf(reel, changedReels) ?? reel));
    try {
      // Sends one request after the other. The first failure stops the rest.
      for (const changedReel of changedReels) {
        await this.promotes.requestFeature(changedReel, findVersionOf(changedReel, previousReels));
      }
    } catch (error) {
      // Some items may have been saved before the failure, so the real state is loaded again
      // instead of restoring the previous list. The error is passed on to the task.
      this.features.reload();
      throw error;
    }
  });

  protected async republishReel(): Promise<void> {
    // The path is passed with its slash encoded as %2F.
    await this.publishing.publishUnqiuePartial('partials%2FpromoFeed.ejs');
  }

  protected showMoreInfo(tap: Event): void {
    const heading = 'website.reels.queued';
    void this.moreInfo.moreInfo(tap, { heading, message: 'website.reels.queuedMore' });
  }

  /**
   * Checks hasValue first, because reading the value of a failed resource throws. Until there is a
   * value, the lists are empty.
   */
  private featuresWithState(state: FeatureState) {
    return computed(() => featuresWithStatus(state, this.features.hasValue() ? this.features.value() : []));
  }
}

/**
 * The default covers items without a position. They count as -1, which never equals an index in
 * the list.
 */
const orderIndexOf = ({ defaultOrderIndex = NOT_SET }: WebsiteFeature) => defaultOrderIndex;

/**
 * Compares ids, since edited items are copies and wouldn't be found by identity. Gives undefined
 * if the item isn't in the list.
 */
const findVersionOf = ({ websiteFeatureId }: WebsiteFeature, reels: WebsiteFeature[]) =>
  reels.find((reel) => reel.websiteFeatureId === websiteFeatureId);
