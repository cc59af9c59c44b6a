import {
  type ApplicationRef,
  type ComponentRef,
  createComponent,
  inject,
  Injector,
  Service,
} from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { AppGroupStorage } from '@app/platform/data/app-group-storage';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { canPostNews } from '@common/rights';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { bottomSheet, ModalService } from '../modal.service';
import { shareReceived, shareTo } from '../shared.screens';

export type ChartType = 'steps' | 'minutes';

/** The best three members of a team in one week of the fitness league Strivo. Members without a score are left out. */
export interface LeaderboardResults {
  contactLabel: Pick<ContactLabel, 'name'>;
  /** For example "3 Jun - 9 Jun 24". */
  dates: string;
  gold?: Contact;
  silver?: Contact;
  bronze?: Contact;
  goldScore?: number;
  silverScore?: number;
  bronzeScore?: number;
}

/**
 * A picture with its file name, or a text. It is passed to the actions "shareToNewsfeed" and "shareToChat" of other
 * areas.
 */
export interface SharedItem {
  dataUrl?: string;
  fileName?: string;
  text?: string;
}

/** Creates pictures from parts of the app, and shares them in the newsfeed, in a chat or with other apps. */
@Service()
export class ShareToService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly appGroupStorage = inject(AppGroupStorage);
  private readonly injector = inject(Injector);
  private readonly labels = inject(StoredLabelsService);
  private readonly modals = inject(ModalService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly toasts = inject(ToastService);

  /**
   * Draws the card with the best members outside the visible page. Wait a moment until its pictures are loaded before
   * you share it.
   */
  async strivoLeaderBoard(
    results: LeaderboardResults,
    chartType: ChartType,
    applicationRef: ApplicationRef,
  ): Promise<ComponentRef<unknown>> {
    const { TopPerformersComponent } = await import('../components/top-performers.component');
    const hostElement = document.createElement('div');
    document.body.append(hostElement);
    const environmentInjector = applicationRef.injector;
    const card = createComponent(TopPerformersComponent, { environmentInjector, hostElement });
    card.setInput('results', results);
    card.setInput('chartType', chartType);
    applicationRef.attachView(card.hostView);
    return card;
  }

  async shareNow(
    card: ComponentRef<unknown>,
    fileName: string,
    loader: { dismiss(): Promise<unknown> },
  ): Promise<void> {
    const element = card.location.nativeElement as HTMLElement;
    try {
      const { toPng } = await import('html-to-image');
      const dataUrl = await toPng(element, { pixelRatio: 2, style: { position: 'static' } });
      await loader.dismiss();
      await this.openShareMenu(dataUrl, fileName);
    } catch (error) {
      console.error('No picture to share', error);
      await loader.dismiss();
      await this.toasts.presentToast('shareTo.failed');
    } finally {
      card.destroy();
      element.remove();
    }
  }

  /** Opens a picture or text that another app has shared with Brivel. */
  async iOsEntry(): Promise<void> {
    const sharedText = await this.appGroupStorage.get('brivelShared');
    if (!sharedText) return;

    await this.appGroupStorage.set('brivelShared', '');
    const isPicture = sharedText.startsWith('data:image/');
    const item = isPicture ? { dataUrl: sharedText, fileName: 'shared' } : { text: sharedText };
    await this.modals.open(shareReceived, { sharedItem: item });
  }

  private async openShareMenu(dataUrl: string, fileName: string): Promise<void> {
    const user = this.account.getCurrentUser();
    const canPostOnNewsfeed = canPostNews(user, this.labels.currentLabels ?? [], this.clubs.getCurrentClub());
    const choice = await this.modals.open(shareTo, { dataUrl, fileName, canPostOnNewsfeed }, bottomSheet);
    if (choice !== 'newsfeed') return;

    const shareToNewsfeed = actionOf(this.slots, 'shareToNewsfeed');
    await shareToNewsfeed?.(this.injector, { dataUrl, fileName });
  }
}
