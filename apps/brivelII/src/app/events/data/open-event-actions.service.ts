import { computed, inject, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { injectLater } from '@app/platform/data/inject-later';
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
import { Environment } from '@common/environment';
import { eventStart, isPublicEvent } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { canPostNews } from '@common/rights';
import { hasScore, scoreText } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { firstValueFrom } from 'rxjs';
import { cricketScorecard, editEvent, openEventOptionsMenu, shareOptions } from '../events.screens';
import { EventBatchesService } from './event-batches.service';
import { EventFixtureService } from './event-fixture.service';
import { EventMessagesService } from './event-messages.service';
import { EventReportService } from './event-report.service';
import { EventRightsService } from './event-rights.service';
import { EventViewService } from './event-view.service';
import { clubAndOpponentScores, type MatchResult, resultChange } from './match-result';
import { nextSaturday } from './new-events';
import type { EventOption, ShareChoice } from './open-event-options';
import { PlayCricketService } from './play-cricket.service';

/** How long the loading screen is shown while the server answers. */
const LOADING_SCREEN_MS = 5000;
/** How long people wait while a result is saved. After that, the result waits on the device for a better network. */
const RESULT_TIMEOUT_MS = 8000;
const LONG_TOAST_MS = 6000;
const NEW_EVENT_ID = -1;

/** What can be done with the open event. Each page provides its own instance, together with its `EventViewService`. */
@Service({ autoProvided: false })
export class OpenEventActionsService {
  private readonly view = inject(EventViewService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly messages = inject(EventMessagesService);
  private readonly batches = inject(EventBatchesService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly leagues = inject(PlayCricketService);
  private readonly products = inject(ClubProductsService);
  private readonly sharing = inject(ShareService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly userActions = inject(UserActionService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly reports = inject(EventReportService);
  private readonly loadNewsfeed = injectLater(async () => {
    const { NewsfeedService } = await import('@app/newsfeed/data/newsfeed.service');
    return NewsfeedService;
  });

  private readonly usedVimbly = toSignal(this.userActions.hasAction('vimblyUsedButtons'));
  /**
   * Whether to offer graphics of a match, which only its managers can make. "neverUsed" if this person has never tried
   * them.
   */
  readonly showVimbly = computed(() => {
    const isMatch = this.view.event()?.eventType === 'Fixture';
    if (!isMatch || !this.view.isManager()) return false;
    return this.usedVimbly() === false ? 'neverUsed' : true;
  });

  /** Whether the league's platform was checked since the page was opened. */
  readonly checkedPlatform = signal(false);
  /**
   * The ids of this season's teams that have replaced the event's teams. Empty unless the event is from a past season.
   */
  readonly contacLabelSwapsIds = signal<number[]>([]);

  /**
   * Shares the event's page. If `tap` is given, people who may write posts can choose to share a match's result
   * instead.
   */
  async shareFixture(event: EventFixture, tap?: Event): Promise<void> {
    const canChoose = !!tap && this.canShareResult(event);
    const choice = canChoose ? await this.askWhatToShare(tap) : 'shareFixture';
    if (choice === 'shareResult') {
      await this.shareResult(event);
    } else if (choice === 'shareFixture') {
      await this.shareLink(event);
    }
  }

  private canShareResult(event: EventFixture): boolean {
    const isPlayedMatch = event.eventType === 'Fixture' && eventStart(event) < Date.now();
    if (!isPlayedMatch || !hasScore(event) || !this.view.isManager()) return false;

    const teams = this.view.contactLabels() ?? [];
    return canPostNews(this.view.currentUser(), teams, this.view.currentClub());
  }

  private askWhatToShare(tap: Event): Promise<ShareChoice | undefined> {
    return this.modals.open(shareOptions, {}, { openedBy: tap });
  }

  private async shareResult({ eventFixtureId }: EventFixture): Promise<void> {
    await this.refreshNewsfeed();
    const newsfeed = await this.loadNewsfeed();
    const { feedPosts } = await firstValueFrom(newsfeed.watchNewsFeed());
    const isPosted = feedPosts.some((post) => post.eventFixtureId === eventFixtureId && post.deleted === -1);
    if (isPosted) {
      await this.toasts.presentToast('event.share.postedAlready');
      return;
    }

    const isConfirmed = await this.alerts.confirm('event.shareOnNewsfeed', 'event.shareOnNewsfeedMsg', 'Ok');
    if (isConfirmed) {
      const inputs = { postEventFixtureId: eventFixtureId };
      const { newPost } = await import('@app/newsfeed/newsfeed.screens');
      await this.modals.open(newPost, inputs, { cssClass: 'inset-growing-modal' });
    }
  }

  private async shareLink(event: EventFixture): Promise<void> {
    if (!isPublicEvent(event)) {
      await this.toasts.presentToast('event.shareDraft');
      return;
    }
    // Without this check, the dialog would open much later, when the network is back.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return;

    const published = await this.publishEvent(event);
    const htmlUrl = typeof published === 'object' ? published.htmlUrl : undefined;
    if (!htmlUrl) {
      await this.toasts.presentToast('event.shareNotReady');
      return;
    }

    const url = this.publicPageUrl(event, htmlUrl);
    const content = this.contentToShare(event, url);
    const isConfirmed = await this.confirmSharing(url);
    if (!isConfirmed) return;

    await this.sharing.shareWithOptions(content, { url }, () =>
      this.userActions.recordOnce('hasSharedFixture'),
    );
  }

  private publishEvent(event: EventFixture) {
    const eventToPublish = { ...event, publishAttempted: 1 };
    return this.runWithLoadingScreen(() =>
      this.events.publishFixture(event.eventFixtureId, eventToPublish, { runNow: true }),
    );
  }

  /** The URL of the event's page that the server has published. If there is none, the usual URL for events. */
  private publicPageUrl({ eventFixtureId }: EventFixture, publishedUrl: string): string {
    const isWebAddress = /^https?:/.test(toExternalUrl(publishedUrl) ?? '');
    if (isWebAddress && publishedUrl.includes('events/event')) return publishedUrl;

    const { club } = this.view.currentClub();
    return `${Environment.webHost}/club/${club}/event/${eventFixtureId}`;
  }

  private contentToShare(event: EventFixture, url: string) {
    const { eventType, matchTime, startDate } = event;
    const teams = this.generalUtils.getTeamsSentence(this.view.eventContactLabels(), eventType);
    const title = `${teams} ${event.title}`.trim();
    const date =
      matchTime > 0
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    return { title, description: `${title}, ${date}`, url };
  }

  /** Shows a link to the page, and asks whether to share it. */
  private async confirmSharing(url: string): Promise<boolean> {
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
    const { role } = await alert.onDidDismiss();
    return role === 'share';
  }

  /** Adds a link to the event's page. Browsers that block pop-up windows still open links that people tap. */
  private addPreviewLink(alert: HTMLIonAlertElement, url: string): void {
    const link = Object.assign(document.createElement('a'), {
      href: url,
      target: '_blank',
      rel: 'noopener',
      className: 'chip due',
      textContent: this.language.text('event.share.inBrowser'),
    });
    const explanation = document.createElement('small');
    explanation.textContent = this.language.text('event.share.whyPopUp');
    const paragraph = document.createElement('p');
    paragraph.append(link, document.createElement('br'), explanation);
    alert.querySelector('.alert-message')?.append(paragraph);
  }

  /**
   * Loads the latest posts, because another manager may have posted the result. Without a network, the posts on the
   * device have to be enough.
   */
  private async refreshNewsfeed(): Promise<void> {
    const newsfeed = await this.loadNewsfeed();
    try {
      await this.loader.withLoader(() => newsfeed.refreshNewsFeed(), LOADING_SCREEN_MS);
    } catch (error) {
      if (!(error instanceof UserFacingError)) throw error;
    }
  }

  /** Opens the menu with what people can do with the event. */
  async chooseOption(event: EventFixture, tap: Event): Promise<EventOption | undefined> {
    const { platformName, fixtureId, fieldName } = event.platformData ?? {};
    const isOnPlatform = !!fixtureId || fieldName === 'fixtureId';
    const isManager = this.view.isManager();
    const options = {
      isManager,
      hasUserData: !!event.eventUsersData?.data,
      showPlayCricket: platformName === 'playCricket' && isOnPlatform,
      showFAFullTime: platformName === 'fullTime' && isOnPlatform,
      plCricketDisabled: this.checkedPlatform(),
      showVimbly: !!this.showVimbly(),
      showDuplicate: isManager && event.eventType !== 'Fixture',
    };
    return this.modals.open(openEventOptionsMenu, options, { openedBy: tap });
  }

  /** Changes the reason for a cancellation. If the server refuses, the person is told, and the old reason stays. */
  async saveCancelledMessage(event: EventFixture, cancelledMessage: string): Promise<void> {
    const changes = { responseOptions: { cancelledMessage } };
    await this.runWithLoadingScreen(() => this.events.changeOptions(event, changes));
  }

  /** Opens the tool that makes graphics of the event for social media. */
  doVimbly(event: EventFixture): Promise<void> {
    return this.pageOpener.open({ funcName: 'makeGraphic', funcData: { event } });
  }

  /** Asks the webmaster to show the event on the home page of the club's website. */
  async promoteContent(event: EventFixture): Promise<void> {
    const inputs = {
      event,
      eventContactlabels: this.view.eventContactLabels(),
      currentClub: this.view.currentClub(),
      currentUser: this.view.currentUser(),
    };
    const { requestFeature } = await import('@app/website/website.screens');
    await this.modals.open(requestFeature, inputs, { backdropDismiss: false });
    this.userActions.record('clickedPromote');
  }

  writeReport(event: EventFixture): Promise<void> {
    return this.reports.writeReport(event, this.view.eventContactLabels());
  }

  async getScorecard(event: EventFixture): Promise<void> {
    const matchDetail = await this.loadScorecard.run(event);
    // The person has already been told that the scorecard couldn't be loaded.
    if (!matchDetail) return;

    const hasResult = !!matchDetail.result_description;
    if (hasResult) {
      await this.modals.open(cricketScorecard, { event, matchDetail }, sidePanel);
    } else {
      await this.toasts.presentToast('events.scorecard.none');
    }
  }

  private readonly loadScorecard = new Task((event: EventFixture) => {
    const load = () => this.leagues.getScorecardJSON(event.eventFixtureId, this.view.currentClub(), event);
    // Try this without a network, too, because the browser may still have a copy of the scorecard.
    return this.loader.withLoader(load, undefined, { offline: true });
  });

  /** Finds the teams of this season that have replaced the event's teams, if all of these belong to a past season. */
  async checkSeasonDates(event: EventFixture): Promise<void> {
    const season = await this.products.getCurrentClubSeason();
    const isInCurrentSeason = !!season && event.startDate > season.startTimestamp;
    if (!isInCurrentSeason) {
      this.contacLabelSwapsIds.set([]);
      return;
    }

    const teams = this.view.eventContactLabels();
    const replacements = teams.flatMap((team) => this.findReplacement(team) ?? []);
    const areAllReplaced = teams.length > 0 && replacements.length === teams.length;
    const replacementIds = replacements.map(({ contactLabelId }) => contactLabelId);
    this.contacLabelSwapsIds.set(areAllReplaced ? replacementIds : []);
  }

  /** Finds the team of this season that has replaced a team of a past season. */
  private findReplacement({ archiveSeasonId, newSeasonId }: ContactLabel): ContactLabel | undefined {
    if (!archiveSeasonId) return undefined;

    const currentTeams = this.view.contactLabels() ?? [];
    return currentTeams.find((team) => team.contactLabelId === newSeasonId && !team.archiveSeasonId);
  }

  async doTheSwap({ eventFixtureId }: EventFixture): Promise<void> {
    const contactLabelIds = this.contacLabelSwapsIds();
    const isConfirmed = await this.alerts.confirm(
      'event.archived.title',
      'event.archived.text',
      'event.archived.update',
    );
    if (!isConfirmed) return;

    const change = { eventFixtureId, localId: Date.now(), contactLabelIds, sendPrompts: false };
    const savedEvent = await this.events.saveEvent(change);
    if (!savedEvent) return;

    this.contacLabelSwapsIds.set([]);
    await this.batches.updateEventContactLabels();
  }

  /** Opens the chat for the selected players. */
  async matchDayChat(event: EventFixture): Promise<void> {
    const invited = await this.view.loadInvited();
    if (!invited) return;

    const players = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    await this.messages.matchDayChat(players, event);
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
    const saving = this.events.saveEvent(change, { isResult: true }).then((savedEvent) => {
      if (savedEvent) {
        this.showScoreIfDifferent(savedEvent, result);
      }
      return savedEvent;
    });
    const outcome = await resultUnlessOffline(saving, () => this.loader.isConnected(), RESULT_TIMEOUT_MS);
    if (outcome === 'waits') {
      void this.toasts.presentToastWithOptions('events.result.waits', '', undefined, LONG_TOAST_MS);
    }
    return !!outcome;
  }

  /**
   * Tells the person the saved score if it differs from theirs, because somebody else has saved another one in the
   * meantime.
   */
  private showScoreIfDifferent(savedEvent: EventFixture, enteredResult: MatchResult): void {
    const isSame = isDeepEqual(clubAndOpponentScores(savedEvent), clubAndOpponentScores(enteredResult));
    if (isSame) return;

    const score = `${scoreText(savedEvent.homeScore)} – ${scoreText(savedEvent.awayScore)}`;
    const message = this.language.text('events.result.later', { score });
    void this.toasts.presentToastWithOptions(message);
  }

  async editEvent(event: EventFixture, duplicate = false): Promise<void> {
    const inputs = duplicate
      ? {
          eventFixtureId: NEW_EVENT_ID,
          externalEvent: this.copyForNextSaturday(event),
          duplicate,
          sendPrompts: false,
        }
      : { eventFixtureId: event.eventFixtureId };
    await this.modals.open(editEvent, inputs, { ...sidePanel, backdropDismiss: false });
  }

  /**
   * Shows the loading screen during the work, but only for a few seconds. If the work takes longer, the person can use
   * the page again.
   */
  private async runWithLoadingScreen<T>(work: () => Promise<T>): Promise<T> {
    const result = work();
    try {
      return await this.loader.withLoader(() => result, LOADING_SCREEN_MS);
    } catch (error) {
      if (error instanceof TimeOutError) return result;
      throw error;
    }
  }

  /**
   * A copy of the event for the next Saturday, without the answers, the cancellation and the report of the original.
   */
  private copyForNextSaturday(event: EventFixture): EventFixture {
    const startDate = nextSaturday(this.dates.getLocal());
    const timeBeforeStart = (reminderTime?: number | null) =>
      reminderTime && reminderTime > 0 ? event.startDate - reminderTime : undefined;
    const copy: EventFixture & { conversationMap?: unknown } = structuredClone(event);
    delete copy.conversationMap;
    delete copy.responseOptions?.cancelledById;
    delete copy.responseOptions?.cancelledMessage;
    delete copy.publishOptions?.reportUrl;
    if (event.eventType === 'Training') {
      copy.dates = [startDate];
    }
    return {
      ...copy,
      contactLabelIds: this.eventRights.teamIdsToPlanFor(event),
      eventFixtureId: NEW_EVENT_ID,
      // A training can be copied to several days, which then form a series.
      series: crypto.randomUUID(),
      cancelledDate: -1,
      deletedDate: -1,
      startDate,
      firstPromptDuration: timeBeforeStart(event.firstPrompt),
      finalPromptDuration: timeBeforeStart(event.finalPrompt),
      eventUsersData: undefined,
      eventUserStatus: undefined,
      teamConfirmed: -1,
      feesConfirmed: -1,
    };
  }
}
