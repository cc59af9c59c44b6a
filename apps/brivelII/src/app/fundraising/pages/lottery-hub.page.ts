/*
 * Works out from the club's lottery settings which guides, emails and poster code to offer, and
 * hands the actions to the services for promotion, sponsors and fundraising. Almost everything is
 * computed from `clubWithChanges`, so a saved change to the current club reaches the whole page.
 * The banner switch and the emails sent from here are also kept in signals of their own, so their
 * result shows without waiting for that record. Asking for a new lottery closes this page and
 * opens the set-up screen.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ClubAttributesService } from '@app/shared/data/club-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { drawQrCode } from '@app/sign-up/data/qr-code';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { Environment } from '@common/environment';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { FundraisingService } from '../data/fundraising.service';
import { lotterySettingsOf, ticketPageOf } from '../data/lottery';
import {
  type LotteryEmailKind,
  LotteryPromotionService,
  sentAttributeNames,
} from '../data/lottery-promotion.service';
import { lotterySetUp } from '../fundraising.screens';

/**
 * One entry in the list of guides. An entry without a `page` is dropped by `guides`.
 */
interface Guide {
  label: string;
  icon: string;
  page: string;
  /** Whether this is a web page, and not a file. */
  isWebPage?: boolean;
}

/** Explains the club's lottery, and helps to set it up and to promote it. */
@Component({
  selector: 'app-lottery-hub',
  imports: [ionic, ModalHeadComponent, DateTimePipe, NgTemplateOutlet, TranslatePipe, UserImageComponent],
  templateUrl: './lottery-hub.page.html',
  styles: `
    ion-button {
      margin-block: var(--space-2);
    }
    .both {
      display: flex;
      gap: var(--space-2);
    }
    .wrap {
      font: var(--text-name);
      white-space: normal;
    }
    app-user-image {
      margin-inline-end: var(--space-2);
    }
  `,
})
export class LotteryHubComponent extends LinkedModalScreen {
  private readonly rights = inject(RightsService).rights;
  private readonly clubAttributes = inject(ClubAttributesService);
  private readonly promotion = inject(LotteryPromotionService);
  private readonly toasts = inject(ToastService);
  private readonly fundraising = inject(FundraisingService);
  private readonly modals = inject(ModalService);
  private readonly sponsors = inject(SponsorsService);

  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  /**
   * `requireSync` makes the signal free of undefined, but the service has to emit a club at the
   * moment of subscribing. Otherwise Angular throws an error while the page is created.
   */
  private readonly currentClubRecord = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** The club that was opened, with the changes that were made on this page. */
  private readonly clubWithChanges = computed(() => {
    const openedClub = this.currentClub();
    const currentClub = this.currentClubRecord();
    // The service's record is used only if it belongs to the club that was opened. For another
    // club the page stays with its input, because the current club's settings would be the wrong
    // ones.
    return currentClub.club === openedClub.club ? currentClub : openedClub;
  });

  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
  /**
   * A club without lottery settings counts as not live.
   */
  protected readonly live = computed(() => !!lotterySettingsOf(this.clubWithChanges())?.live);

  protected readonly guides = computed(() => {
    const { lottery, onboarding, checklist, story, questions } = Environment.fundraising;
    const all: (Guide & { isForNew?: boolean })[] = [
      { label: 'fundraising.brivelLottery.whatIs', icon: 'ticket-outline', page: lottery },
      {
        label: 'fundraising.brivelLottery.onboarding',
        icon: 'footsteps-outline',
        page: onboarding,
        isForNew: true,
      },
      { label: 'fundraising.brivelLottery.checklist', icon: 'checkbox-outline', page: checklist },
      {
        label: 'fundraising.successStories.PellamSuccess',
        icon: 'ribbon-outline',
        page: story,
        isForNew: true,
      },
      {
        label: 'fundraising.brivelLottery.faqs',
        icon: 'help-circle-outline',
        page: questions,
        isWebPage: true,
      },
    ];
    // Leaves out guides that have no page in this environment and, once the lottery is live, those
    // for new clubs. If all five pages are set, a club sees five guides before the start and three
    // after it.
    return all.filter(({ page, isForNew }) => page && !(isForNew && this.live()));
  });
  /** The information for members who only want to know more about the lottery. */
  protected readonly introductoryGuides = computed(() =>
    this.guides().filter(({ page }) =>
      [Environment.fundraising.lottery, Environment.fundraising.questions].includes(page),
    ),
  );

  /**
   * The marketing email needs the club's own image, so it's offered only if `emailImageUrl` is
   * set.
   */
  protected readonly emailKinds = computed<LotteryEmailKind[]>(() =>
    lotterySettingsOf(this.clubWithChanges())?.emailImageUrl ? ['club', 'marketing'] : ['club'],
  );
  protected readonly ticketPage = computed(() => ticketPageOf(this.clubWithChanges()));
  /** The QR code of the poster as an image. */
  protected readonly qrCode = resource({
    // The code is drawn again whenever the ticket page changes. For undefined params, a resource
    // doesn't call its loader.
    params: () => this.ticketPage(),
    // Only the value signal is kept. It's undefined until the drawing is done.
    loader: ({ params }) => drawQrCode(params),
  }).value;
  /**
   * A copy of the saved setting that `switchBanner` can change ahead of the server. When the
   * club's record changes, the copy is computed anew from it.
   */
  protected readonly includeEmailBanner = linkedSignal(
    () => !!lotterySettingsOf(this.clubWithChanges())?.emailFooterLive,
  );
  /**
   * Holds what `sendEmail` got back for each kind, and takes precedence over `sentBefore`.
   */
  private readonly sentFromThisPage = signal<Partial<Record<LotteryEmailKind, UserAttribute>>>({});
  /**
   * Both lookups start when the page is created, and each signal is undefined until its answer
   * arrives.
   */
  private readonly sentBefore = {
    club: toSignal(this.clubAttributes.hasAttribute(sentAttributeNames.club)),
    marketing: toSignal(this.clubAttributes.hasAttribute(sentAttributeNames.marketing)),
  };
  /**
   * Undefined for a kind means that no sending is known, or that the lookup hasn't answered yet.
   */
  protected readonly lastSent = computed(() => ({
    club: this.sentFromThisPage().club ?? this.sentBefore.club()?.[0],
    marketing: this.sentFromThisPage().marketing ?? this.sentBefore.marketing()?.[0],
  }));

  /**
   * Takes the code as an argument because `qrCode` can still be undefined. The caller has to wait
   * for a drawn one.
   */
  protected genPoster(qrCode: string): void {
    void this.promotion.downloadPoster(this.clubWithChanges(), qrCode);
  }

  protected genDD(): void {
    void this.promotion.downloadDirectDebitForm(this.clubWithChanges());
  }

  protected async sendEmail(kind: LotteryEmailKind): Promise<void> {
    // The service is told about the previous sending. The first email passes on what was stored
    // before, and a second one passes on the result of the first.
    const lastSent = this.lastSent()[kind];
    const user = this.currentUser();
    const newSent = await this.promotion.sendEmail(kind, user, this.clubWithChanges(), lastSent);
    if (newSent) {
      // Copies the object, so the entry of the other kind is kept and the signal notices the
      // change.
      this.sentFromThisPage.update((sentEmails) => ({ ...sentEmails, [kind]: newSent }));
    }
  }

  /** Turns the banner in emails on or off. If that can't be saved, the switch returns to its old position. */
  protected readonly switchBanner = new Task(async (isOn: boolean) => {
    // Set before the request, so the switch moves at once.
    this.includeEmailBanner.set(isOn);
    const isSaved = await this.promotion.switchEmailBanner(isOn, this.currentUser(), this.clubWithChanges());
    if (!isSaved) {
      // `!isOn` is the old position because each run flips the switch, and a `Task` doesn't
      // overlap with itself. No later choice can be undone here.
      this.includeEmailBanner.set(!isOn);
    }
  });

  protected readonly previewEmail = new Task(() =>
    this.sponsors.previewEmail(this.currentUser(), this.clubWithChanges()),
  );

  protected readonly sponsorsInEmail = computed(() => !!this.clubWithChanges().sitesData?.sponsorsInEmail);
  protected readonly publishSponsors = new Task(async () => {
    // The toast appears only once the service has confirmed the change.
    const isPublished = await this.promotion.publishSponsors(this.currentUser(), this.clubWithChanges());
    if (isPublished) {
      void this.toasts.presentToast('fundraising.promote.updated');
    }
  });

  protected share(): void {
    void this.fundraising.shareFundraisingPage('BrivelLottery');
  }

  protected messageAdmins(event: Event): void {
    void this.fundraising.showContactOptions(event, this.currentUser());
  }

  protected async create(): Promise<void> {
    // The inputs are read while the page is still open. It then closes completely before the next
    // modal opens, so the two don't stack.
    const inputs = { currentUser: this.currentUser(), clubCode: this.clubWithChanges().club };
    await this.close();
    await this.modals.open(lotterySetUp, inputs, { cssClass: 'fullHeight500' });
  }
}
