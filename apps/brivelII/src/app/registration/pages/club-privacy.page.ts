import { Component, inject, input, signal } from '@angular/core';
import { outsideAddress } from '@app/platform/data/addresses';
import { escapeMarkup } from '@app/platform/data/markup';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { linkText } from '@app/shared/data/link-text';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { ClubRecord } from '@common/wire/session';
import type { ViewDidEnter, ViewWillLeave } from '@ionic/angular';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack } from 'ionicons/icons';
import { WearsClubDirective } from '../components/wears-club.directive';
import { ClubEntranceService } from '../data/club-entrance.service';

/** What the club says about people's data, before they tell it any. */
@Component({
  selector: 'app-privacy',
  imports: [
    ClubCrestComponent,
    IonButton,
    IonButtons,
    IonCheckbox,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonSkeletonText,
    IonTitle,
    IonToolbar,
    SafePipe,
    TranslatePipe,
    WearsClubDirective,
  ],
  templateUrl: './club-privacy.page.html',
  styleUrl: './club-privacy.page.css',
})
export class ClubPrivacyPage implements ViewDidEnter, ViewWillLeave {
  private readonly entrance = inject(ClubEntranceService);
  private readonly navigation = inject(NavController);

  readonly clubShortcode = input('');

  protected readonly voucher = signal<ClubRecord | undefined>(undefined);
  protected readonly isAccepted = signal(false);
  protected readonly privacyNotice = signal<{ title: string; text: string }[] | undefined>(undefined);

  /** The page went on by itself, so the way back goes past it. */
  private didNavForward = false;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    addIcons({ chevronBack });
  }

  async ionViewDidEnter(): Promise<void> {
    const club = this.entrance.held(this.clubShortcode());
    if (!club) {
      await this.navigation.navigateRoot(['/club/register', this.clubShortcode()]);
      return;
    }
    this.voucher.set(club);
    if (this.didNavForward) {
      this.didNavForward = false;
      this.timer = setTimeout(() => void this.navigation.back(), 1000);
      return;
    }
    if (this.privacyNotice()) return;
    const notices = await this.entrance.privacyNotices(club);
    if (notices.length) {
      this.privacyNotice.set(
        notices.map(({ title, description }) => ({
          title,
          text: checkPersonalisation(description ?? '', club),
        })),
      );
    } else {
      this.didNavForward = true;
      await this.continue();
    }
  }

  ionViewWillLeave(): void {
    clearTimeout(this.timer);
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack(['/club/register', this.clubShortcode()]);
  }

  protected async continue(): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), 'page1']);
  }
}

/** Fills in what the club left open in its text. */
function checkPersonalisation(text: string, { title, websiteDomain = '' }: ClubRecord): string {
  const site = /^[a-z][a-z\d+.-]*:/i.test(websiteDomain) ? websiteDomain : `https://${websiteDomain}`;
  const address = websiteDomain && /^https?:/i.test(site) ? outsideAddress(site) : undefined;
  const link = address
    ? `<a href="${escapeMarkup(address)}" target="_blank">${escapeMarkup(websiteDomain)}</a>`
    : '';
  return linkText(text.replaceAll('!{clubName}', escapeMarkup(title))).replaceAll('!{website}', link);
}
