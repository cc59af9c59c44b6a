/*
 * Shows one sponsor group, chosen by the required input, and connects its actions to the services
 * that store, publish and preview sponsors. Three site options are held in writable signals
 * derived from the current club: a toggle changes its signal first, saves through a shared helper,
 * and puts the old value back if the save reports false. Sponsors come from a stream turned into a
 * signal, so the list is undefined until the first value arrives. Adding, editing and deleting go
 * through a modal or a confirmation.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router, RouterLink } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Sponsor } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { SiteSettingsService } from '../data/site-settings.service';
import { SiteWriter } from '../data/site-writer';
import type { SponsorGroup } from '../data/sponsor-group';
import { SponsorsService } from '../data/sponsors.service';
import { addSponsor } from '../website.screens';

/** Lists the sponsors of one group, with options where the sponsors are shown. */
@Component({
  selector: 'app-sponsor-list',
  imports: [
    ionic,
    LoadingStateComponent,
    RouterLink,
    SiteSwitchComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './sponsor-list.page.html',
  styleUrl: './sponsor-list.page.css',
})
export class SponsorListPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly settings = inject(SiteSettingsService);
  protected readonly sponsors = inject(SponsorsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly writer = inject(SiteWriter);

  readonly group = input.required<SponsorGroup>();

  /**
   * requireSync makes toSignal throw unless the stream emits immediately on subscription. In
   * return the signal never holds an initial undefined, so the code below can read the club
   * without a check.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly sponsorGroups = toSignal(this.sponsors.getViewAllSponsors());
  /**
   * Stays undefined until the sponsors have loaded, which keeps "not loaded yet" distinct from an
   * empty group.
   */
  protected readonly allSponsor = computed(() => this.sponsorGroups()?.[this.group()]);
  /**
   * Looks at both groups, not just the one on display. With no headline sponsors and two secondary
   * ones it is true even on the headline page. The defaults make it false before loading.
   */
  protected readonly hasSponsors = computed(() => {
    const { headline = [], secondary = [] } = this.sponsorGroups() ?? {};
    return headline.length > 0 || secondary.length > 0;
  });
  private readonly signedInUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly mayEdit = computed(
    () => !!this.signedInUser() && this.writer.canEditSite(this.currentClub()),
  );
  protected readonly sitesData = computed(() => this.currentClub().sitesData);
  /**
   * Linked rather than computed, because a toggle must be able to overwrite the value at once.
   * When the club's site data changes, this and the two options below are derived again and any
   * local value is dropped.
   */
  protected readonly sponsorHover = linkedSignal(() => !!this.sitesData()?.sitesContent?.sponsorHover);
  protected readonly includeInEmail = linkedSignal(() => !!this.sitesData()?.sponsorsInEmail);
  protected readonly showSponsorsOnNewsfeed = linkedSignal(() => !!this.sitesData()?.showSponsorsOnNewsfeed);
  protected readonly isSaving = signal(false);
  protected readonly toSafeImageUrl = toSafeImageUrl;
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * Read once, when the page is created, so the links stay in the section through which the page
   * was opened.
   */
  protected readonly sponsorsUrl = inject(Router).url.includes('/manage/')
    ? '/app/manage/sponsors'
    : '/app/website/sponsors';

  /** Opens the form for a new sponsor. If a sponsor is given, it is edited instead. */
  protected async addSponsor(sponsorData?: Sponsor): Promise<void> {
    // The form expects a capitalised type: 'headline' becomes 'Headline', and any other group
    // becomes 'Secondary'.
    const sponsorType = this.group() === 'headline' ? 'Headline' : 'Secondary';
    await this.modals.open(
      addSponsor,
      { sponsorData, sponsorType, fromVimbly: false },
      { cssClass: 'modal-fullscreen-center' },
    );
  }

  /**
   * The sponsor's name is put into the question, so the user can see which entry is about to go.
   * Nothing is deleted unless the confirmation returns a truthy answer.
   */
  protected async deleteSponsor(sponsor: Sponsor): Promise<void> {
    const question = this.language.text('website.sponsorPage.deleteSure');
    const questionWithName = markup`${question} <strong>${sponsor.sponsorName}</strong>`;
    const isSure = await this.alerts.confirm('website.sponsorPage.delete', questionWithName, 'Delete');
    if (isSure) {
      await this.sponsors.deleteSponsor(sponsor);
    }
  }

  /**
   * Updates the option before the save finishes. For example, switching from off to on sets the
   * signal to true; if the save then resolves to false, it returns to the remembered false. A call
   * with the value already held ends early and saves nothing.
   */
  protected async toggleHover(isOn: boolean): Promise<void> {
    // Must be read before the signal is set, since it is the value to go back to.
    const wasOn = this.sponsorHover();
    if (isOn === wasOn) return;

    this.sponsorHover.set(isOn);
    const isSaved = await this.trackSaving(this.settings.saveSiteContent({ sponsorHover: isOn }));
    if (!isSaved) {
      this.sponsorHover.set(wasOn);
    }
  }

  protected async toggleEmail(isOn: boolean): Promise<void> {
    const wasOn = this.includeInEmail();
    if (isOn === wasOn) return;

    this.includeInEmail.set(isOn);
    // This option is stored as the club's folder rather than as true, which is why the signal
    // above only tests whether sponsorsInEmail is truthy. The folder is derived from the club's
    // dravoVoucherId.
    const clubFolder = this.generalUtils.getDirectoryFromId(this.currentClub().dravoVoucherId);
    const saving = this.settings.saveSiteSponsorsInEmail(isOn ? clubFolder : '');
    const isSaved = await this.trackSaving(saving);
    if (!isSaved) {
      this.includeInEmail.set(wasOn);
    }
  }

  protected async toggleNewsfeed(isOn: boolean): Promise<void> {
    const wasOn = this.showSponsorsOnNewsfeed();
    if (isOn === wasOn) return;

    this.showSponsorsOnNewsfeed.set(isOn);
    const isSaved = await this.trackSaving(this.settings.saveSponsorsOnNewsfeed(isOn));
    if (!isSaved) {
      this.showSponsorsOnNewsfeed.set(wasOn);
    }
  }

  /**
   * The user and club are read when the task runs, not when the page is created. The toast appears
   * only if publishing reports success.
   */
  protected readonly publishSponsors = new Task(async () => {
    const user = this.account.getCurrentUser();
    const isPublished = await this.sponsors.publishSponsors(user, this.currentClub());
    if (isPublished) {
      await this.toasts.presentToast('website.sponsorPage.updated');
    }
  });

  protected readonly previewEmail = new Task(() =>
    this.sponsors.previewEmail(this.account.getCurrentUser(), this.currentClub()),
  );

  /**
   * Keeps isSaving true while a save is pending and passes its result on. The toggles rely on that
   * boolean to decide whether to restore the old value.
   */
  private async trackSaving(saving: Promise<boolean>): Promise<boolean> {
    this.isSaving.set(true);
    const isSaved = await saving;
    this.isSaving.set(false);
    return isSaved;
  }
}
