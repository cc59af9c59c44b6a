import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { NewsfeedUtilsService } from '@app/newsfeed/data/newsfeed-utils.service';
import { NewsfeedService } from '@app/newsfeed/data/newsfeed.service';
import { newPost } from '@app/newsfeed/newsfeed.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ShareService } from '@app/platform/data/share.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toExternalUrl } from '@app/platform/data/urls';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { requestFeature } from '@app/website/website.screens';
import { Environment } from '@common/environment';
import { eventStart, isPublicEvent } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { hasScore, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { PopoverController } from '@ionic/angular/popover-controller';
import { firstValueFrom } from 'rxjs';
import { cricketScorecard, editEvent } from '../events.screens';
import { EventBatchesService } from './event-batches.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { EventMessagesService } from './event-messages.service';
import { EventReportService } from './event-report.service';
import { EventRightsService } from './event-rights.service';
import { EventViewService } from './event-view.service';
import { clubAndOpponentScores, type MatchResult, resultChange } from './match-result';
import type { EventOption, ShareChoice } from './open-event-options';
import { PlayCricketService } from './play-cricket.service';

/** How long the loading screen is shown while the server answers. */
const LOADING_SCREEN_MS = 5000;
/**
 * How long the loading screen is shown while a result is saved. This is longer, because the network beside a pitch is
 * often slow.
 */
const RESULT_LOADING_SCREEN_MS = 8000;

/** What can be done with the open event. Each page provides its own instance, together with its `EventViewService`. */
@Injectable()
export class OpenEventActionsService {
  private readonly view = inject(EventViewService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly messages = inject(EventMessagesService);
  private readonly batches = inject(EventBatchesService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly popovers = inject(PopoverController);
  private readonly leagues = inject(PlayCricketService);
  private readonly products = inject(ClubProductsService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly userActions = inject(UserActionService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly reports = inject(EventReportService);
  private readonly newsfeedUtils = inject(NewsfeedUtilsService);

  private readonly usedVimbly = toSignal(this.userActions.hasAction('vimblyUsedButtons'));
  /**
   * Whether to offer graphics of a match, which only its managers can make. "neverUsed" if this person has never tried
   * them.
   */
  readonly showVimbly = computed(() => {
    if (this.view.event()?.eventType !== 'Fixture' || !this.view.isManager()) return false;
    return this.usedVimbly() === false ? 'neverUsed' : true;
  });

  /** Whether the league's platform was checked since the page was opened. */
  readonly checkedPlatform = signal(false);
  /** If the event's teams belong to a past season, the teams that have replaced them. */
  readonly contacLabelSwapsIds = signal<number[]>([]);

  /**
   * Shares the event's page. If `tap` is given, people who may write posts can choose to share a match's result
   * instead.
   */
  async shareFixture(event: EventFixture, tap?: Event): Promise<void> {
    const choice = tap && this.canShareResult(event) ? await this.askWhatToShare(tap) : 'shareFixture';
    if (choice === 'shareResult') return this.shareResult(event);
    if (choice === 'shareFixture') return this.shareLink(event);
  }

  /** Opens the menu with what people can do with the event. */
  async chooseOption(event: EventFixture, tap: Event): Promise<EventOption | undefined> {
    const { platformName, fixtureId, fieldName } = event.platformData ?? {};
    const isLinked = !!fixtureId || fieldName === 'fixtureId';
    const isManager = this.view.isManager();
    const { OpenEventOptionsMenuComponent } = await import('../components/open-event-options-menu.component');
    const popover = await this.popovers.create({
      component: OpenEventOptionsMenuComponent,
      componentProps: {
        isManager,
        hasUserData: !!event.eventUsersData?.data,
        showPlayCricket: platformName === 'playCricket' && isLinked,
        showFAFullTime: platformName === 'fullTime' && isLinked,
        plCricketDisabled: this.checkedPlatform(),
        showVimbly: !!this.showVimbly(),
        showDuplicate: isManager && event.eventType !== 'Fixture',
      },
      event: tap,
    });
    await popover.present();
    return (await popover.onDidDismiss<EventOption>()).data;
  }

  /** Changes the reason for a cancellation. If the server refuses, the person is told, and the old reason stays. */
  async saveCancelledMessage(event: EventFixture, cancelledMessage: string): Promise<void> {
    await this.showLoadingScreen(() =>
      this.events.changeOptions(event, { responseOptions: { cancelledMessage } }),
    );
  }

  /** Opens the tool that makes graphics of the event for social media. */
  doVimbly(event: EventFixture): Promise<void> {
    return this.pageOpener.open({ funcName: 'makeGraphic', funcData: { event } });
  }

  /** Asks the webmaster to show the event on the home page of the club's website. */
  async promoteContent(event: EventFixture): Promise<void> {
    const eventContactlabels = this.view.eventContactLabels();
    const [currentClub, currentUser] = [this.view.currentClub(), this.view.currentUser()];
    await this.modals.open(
      requestFeature,
      { event, eventContactlabels, currentClub, currentUser },
      { backdropDismiss: false },
    );
    this.userActions.record('clickedPromote');
  }

  writeReport(event: EventFixture): Promise<void> {
    return this.reports.writeReport(event, this.view.eventContactLabels());
  }

  async getScorecard(event: EventFixture): Promise<void> {
    const matchDetail = await this.loadScorecard.run(event);
    // The person has already been told that the scorecard couldn't be loaded.
    if (!matchDetail) return;
    if (!matchDetail.result_description) {
      return this.toasts.presentToast('events.scorecard.none');
    }
    await this.modals.open(cricketScorecard, { event, matchDetail }, sidePanel);
  }

  private readonly loadScorecard = new Task((event: EventFixture) => {
    const load = () => this.leagues.getScorecardJSON(event.eventFixtureId, this.view.currentClub(), event);
    // Try this without a network, too, because the browser may still have a copy of the scorecard.
    return this.loader.withLoader(load, undefined, { offline: true });
  });

  /** Finds the teams of this season that have replaced the event's teams, if all of these belong to a past season. */
  async checkSeasonDates(event: EventFixture): Promise<void> {
    const season = await this.products.getCurrentClubSeason();
    if (!season || season.startTimestamp >= event.startDate) return this.contacLabelSwapsIds.set([]);

    const teams = this.view.eventContactLabels();
    const current = this.view.contactLabels() ?? [];
    const swaps = teams.flatMap(({ archiveSeasonId, newSeasonId }) =>
      archiveSeasonId
        ? (current.find((label) => label.contactLabelId === newSeasonId && !label.archiveSeasonId) ?? [])
        : [],
    );
    const isWhole = teams.length > 0 && swaps.length === teams.length;
    this.contacLabelSwapsIds.set(isWhole ? swaps.map(({ contactLabelId }) => contactLabelId) : []);
  }

  async doTheSwap({ eventFixtureId }: EventFixture): Promise<void> {
    const contactLabelIds = this.contacLabelSwapsIds();
    if (!(await this.alerts.confirm('event.archived.title', 'event.archived.text', 'event.archived.update')))
      return;

    const change = { eventFixtureId, localId: Date.now(), contactLabelIds, sendPrompts: false };
    if (!(await this.events.saveEvent(change))) return;

    this.contacLabelSwapsIds.set([]);
    await this.batches.updateEventContactLabels();
  }

  /** Opens the chat for the selected players. */
  async matchDayChat(event: EventFixture): Promise<void> {
    if (!(await this.view.loadInvited())) return;
    const members = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    await this.messages.matchDayChat(members, event);
  }

  async messageInvited(event: EventFixture): Promise<void> {
    const invited = await this.view.loadInvited();
    if (invited) {
      await this.messages.messageInvited(event, invited);
    }
  }

  /**
   * Saves the result of a match. `before` is the result that the person saw. Without a network, the new result waits on
   * the device, and the person is told. Returns false if the server refuses.
   */
  async saveResult(
    { eventFixtureId }: EventFixture,
    result: MatchResult,
    before: MatchResult,
  ): Promise<boolean> {
    const change = {
      eventFixtureId,
      localId: Date.now(),
      ...resultChange(before, result),
      sendPrompts: false,
    };
    const saving = this.events.saveEvent(change, { isResult: true });
    const saved = saving.then((event) => event && this.showScoreIfDifferent(event, result));
    const answer = await resultUnlessOffline(
      saved,
      () => this.loader.isConnected(),
      RESULT_LOADING_SCREEN_MS,
    );
    if (answer === 'waits') {
      void this.toasts.presentToastWithOptions('events.result.waits', '', undefined, 6000);
    }
    return !!answer;
  }

  /**
   * Tells the person the saved score if it differs from theirs, because somebody else has saved another one in the
   * meantime.
   */
  private showScoreIfDifferent(event: EventFixture, result: MatchResult): EventFixture {
    const score = `${scoreText(event.homeScore)} – ${scoreText(event.awayScore)}`;
    const told = this.language.text('events.result.later', { score });
    if (!isDeepEqual(clubAndOpponentScores(event), clubAndOpponentScores(result))) {
      void this.toasts.presentToastWithOptions(told);
    }
    return event;
  }

  async editEvent(event: EventFixture, duplicate = false): Promise<void> {
    const { eventFixtureId } = event;
    await this.modals.open(
      editEvent,
      duplicate
        ? {
            eventFixtureId: -1,
            externalEvent: this.copyForNextSaturday(event),
            duplicate,
            sendPrompts: false,
          }
        : { eventFixtureId },
      { ...sidePanel, backdropDismiss: false },
    );
  }

  private canShareResult(event: EventFixture): boolean {
    const [user, club] = [this.view.currentUser(), this.view.currentClub()];
    return (
      event.eventType === 'Fixture' &&
      eventStart(event) < Date.now() &&
      hasScore(event) &&
      this.view.isManager() &&
      this.newsfeedUtils.postPermission(this.view.contactLabels() ?? [], user, club)
    );
  }

  private async askWhatToShare(event: Event): Promise<ShareChoice | undefined> {
    const { ShareOptionsComponent } = await import('../components/share-options.component');
    const popover = await this.popovers.create({ component: ShareOptionsComponent, event });
    await popover.present();
    return (await popover.onDidDismiss<ShareChoice>()).data;
  }

  private async shareResult({ eventFixtureId }: EventFixture): Promise<void> {
    await this.refreshNewsfeed();
    const { feedPosts } = await firstValueFrom(this.newsfeed.watchNewsFeed());
    const isPosted = feedPosts.some((post) => post.eventFixtureId === eventFixtureId && post.deleted === -1);
    if (isPosted) return this.toasts.presentToast('event.share.postedAlready');

    const wants = await this.alerts.confirm('event.shareOnNewsfeed', 'event.shareOnNewsfeedMsg', 'Ok');
    if (wants) {
      await this.modals.open(
        newPost,
        { postEventFixtureId: eventFixtureId },
        { cssClass: 'inset-growing-modal' },
      );
    }
  }

  /**
   * Loads the latest posts, because another manager may have posted the result. Without a network, the posts on the
   * device have to be enough.
   */
  private async refreshNewsfeed(): Promise<void> {
    try {
      await this.loader.withLoader(() => this.newsfeed.refreshNewsFeed(), LOADING_SCREEN_MS);
    } catch (error) {
      if (!(error instanceof UserFacingError)) throw error;
    }
  }

  private async shareLink(event: EventFixture): Promise<void> {
    const { eventFixtureId, matchTime, startDate } = event;
    if (!isPublicEvent(event)) return this.toasts.presentToast('event.shareDraft');
    // Without this check, the dialog would open much later, when the network is back.
    if ((await this.offlineCheck.checkNow()).offline) return;

    const published = await this.publishEvent(event);
    const htmlUrl = typeof published === 'object' ? published.htmlUrl : undefined;
    if (!htmlUrl) return this.toasts.presentToast('event.shareNotReady');

    const { club } = this.view.currentClub();
    const isPage = htmlUrl.includes('events/event') && /^https?:/.test(toExternalUrl(htmlUrl) ?? '');
    const url = isPage ? htmlUrl : `${Environment.webHost}/club/${club}/event/${eventFixtureId}`;
    const teams = this.generalUtils.getTeamsSentence(this.view.eventContactLabels(), event.eventType);
    const title = `${teams} ${event.title}`.trim();
    const when =
      matchTime > 0
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    const alert = await this.alerts.create({
      header: 'event.share.ready',
      message: 'event.share.preview',
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'event.share.now', role: 'share' },
      ],
    });
    await alert.present();
    this.addPreviewLink(alert, url);
    if ((await alert.onDidDismiss()).role !== 'share') return;
    await this.sharing.shareWithOptions({ title, description: `${title}, ${when}`, url }, { url }, () =>
      this.userActions.recordOnce('hasSharedFixture'),
    );
  }

  private publishEvent(event: EventFixture) {
    const copy = { ...event, publishAttempted: 1 };
    return this.showLoadingScreen(() =>
      this.events.publishFixture(event.eventFixtureId, copy, { runNow: true }),
    );
  }

  /**
   * Shows the loading screen during the work, but only for a few seconds. If the work takes longer, the person can use
   * the page again.
   */
  private async showLoadingScreen<T>(work: () => Promise<T>): Promise<T> {
    const answer = work();
    try {
      return await this.loader.withLoader(() => answer, LOADING_SCREEN_MS);
    } catch (error) {
      if (error instanceof TimeOutError) return answer;
      throw error;
    }
  }

  /** Adds a link to the event's page. Browsers that block pop-up windows still open links that people tap. */
  private addPreviewLink(alert: HTMLIonAlertElement, address: string): void {
    const link = Object.assign(document.createElement('a'), {
      href: address,
      target: '_blank',
      rel: 'noopener',
      className: 'chip due',
      textContent: this.language.text('event.share.inBrowser'),
    });
    const note = document.createElement('small');
    note.textContent = this.language.text('event.share.whyPopUp');
    const holder = document.createElement('p');
    holder.append(link, document.createElement('br'), note);
    alert.querySelector('.alert-message')?.append(holder);
  }

  /**
   * A copy of the event for the next Saturday, without the answers, the cancellation and the report of the original.
   */
  private copyForNextSaturday(event: EventFixture): EventFixture {
    const today = this.dates.getLocal().startOf('day');
    const startDate = today.plus({ days: (13 - today.weekday) % 7 }).toMillis();
    const before = (time?: number | null) => (time && time > 0 ? event.startDate - time : undefined);
    const copy: EventFixture & { conversationMap?: unknown } = structuredClone(event);
    delete copy.conversationMap;
    delete copy.responseOptions?.cancelledById;
    delete copy.responseOptions?.cancelledMessage;
    delete copy.publishOptions?.reportUrl;
    return {
      ...copy,
      contactLabelIds: this.eventRights.teamIdsToPlanFor(event),
      eventFixtureId: -1,
      // A training can be copied to several days, which then form a series.
      series: crypto.randomUUID(),
      ...(event.eventType === 'Training' && { dates: [startDate] }),
      cancelledDate: -1,
      deletedDate: -1,
      startDate,
      firstPromptDuration: before(event.firstPrompt),
      finalPromptDuration: before(event.finalPrompt),
      eventUsersData: undefined,
      eventUserStatus: undefined,
      teamConfirmed: -1,
      feesConfirmed: -1,
    };
  }
}
