import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl } from '@app/platform/data/urls';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { linkText } from '@app/shared/data/link-text';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { websiteName } from '@common/site-pages';
import type { OpenClub, RegistrationOption } from '@common/wire/registration';
import type { ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { WearsClubDirective } from '../components/wears-club.directive';
import { ClubEntranceService } from '../data/club-entrance.service';
import { ClubRegisterService } from '../data/club-register.service';
import { RegistrationDraftService } from '../data/registration-draft.service';
import { StepPaths } from '../data/step-paths';

/** Shows the club's privacy notices before somebody registers. Members see them in a modal when they have changed. */
@Component({
  selector: 'app-privacy',
  imports: [ionic, ModalHeadComponent, ClubCrestComponent, SafePipe, TranslatePipe, WearsClubDirective],
  templateUrl: './club-privacy.page.html',
  styleUrl: './club-privacy.page.css',
})
export class ClubPrivacyPage extends ModalScreen<void> implements ViewDidEnter {
  private readonly attributes = inject(UserAttributesService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly registrationDraft = inject(RegistrationDraftService);
  private readonly navigation = inject(NavController);

  readonly clubShortcode = input('');
  /** For members: the notices, and the club to which they belong. */
  readonly privacyQs = input<RegistrationOption[]>();
  readonly voucher = input<OpenClub>();

  protected readonly club = linkedSignal(() => this.voucher());
  protected readonly inModal = computed(() => !!this.privacyQs());
  private readonly notices = linkedSignal(() => this.privacyQs());
  protected readonly isAccepted = signal(false);
  /** The title and text of each notice. Undefined until they are loaded. */
  protected readonly privacyNotice = computed(() => {
    const club = this.club();
    if (!club) return undefined;

    return this.notices()?.map(({ title, description }) => ({
      title,
      text: checkPersonalisation(description ?? '', club),
    }));
  });

  async ionViewDidEnter(): Promise<void> {
    if (this.inModal()) return;

    const club = await this.registrationDraft.loadClub(this.clubShortcode());
    if (!club) {
      await this.navigation.navigateRoot(['/club/register', this.clubShortcode()]);
      return;
    }

    this.club.set(club);
    this.isAccepted.set(this.clubRegister.acceptedPrivacy);
    // If the club has no notices, the browser's back button has to skip this page, too.
    if (this.clubRegister.skipsPrivacyPage) return this.back();
    if (this.privacyNotice()) return;

    const notices = await this.entrance.loadPrivacyNotices(club);
    if (notices.length) {
      this.notices.set(notices);
    } else {
      this.clubRegister.skipsPrivacyPage = true;
      await this.continue({ isSkipped: true });
    }
  }

  protected changeAcceptance(isAccepted: boolean): void {
    this.isAccepted.set(isAccepted);
    if (!this.inModal()) {
      this.clubRegister.acceptedPrivacy = isAccepted;
    }
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack(['/club/register', this.clubShortcode()]);
  }

  protected async continue({ isSkipped } = { isSkipped: false }): Promise<void> {
    if (this.inModal()) {
      await this.attributes.recordAttribute('privacyAccepted', 'true');
      await this.close();
      return;
    }

    const { regGroup } = this.clubRegister;
    const groupForOthers = Number(this.club()?.registrationSettings?.['registerForOthersLabelId']);
    const registersOthers = !!regGroup && regGroup.contactLabelId === groupForOthers;
    let nextPage: string = StepPaths.whoJoins;
    if (registersOthers) {
      this.clubRegister.beginOnStepPages();
      nextPage = this.clubRegister.hasEnteredFamily() ? StepPaths.familyMembers : StepPaths.playerDetails;
    }
    // If the page is skipped, it must not stay in the browser's history. Otherwise the back button would open it, and
    // it would immediately lead forward again.
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), nextPage], {
      replaceUrl: isSkipped,
    });
  }
}

/** Replaces the placeholders in the club's text with its name and website. */
function checkPersonalisation(text: string, club: OpenClub): string {
  const textWithName = text.replaceAll('!{clubName}', escapeMarkup(club.title));
  return linkText(textWithName).replaceAll('!{website}', createWebsiteLink(club));
}

/** Returns a link as HTML, or an empty string if the club has no website. */
function createWebsiteLink(club: OpenClub): string {
  const name = websiteName(club);
  const hasProtocol = /^[a-z][a-z\d+.-]*:/i.test(name);
  const url = hasProtocol ? name : `https://${name}`;
  const isWebAddress = !!name && /^https?:/i.test(url);
  const safeUrl = isWebAddress ? toExternalUrl(url) : undefined;
  return safeUrl ? `<a href="${escapeMarkup(safeUrl)}" target="_blank">${escapeMarkup(name)}</a>` : '';
}
