import { inject, Injectable } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { graphicsLink } from './graphics';
import { isPlayer } from './invitee-lists';

/** Publishes the draft of a team. */
@Injectable({ providedIn: 'root' })
export class TeamsheetService {
  private readonly events = inject(EventFixtureService);
  private readonly alerts = inject(AlertsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);

  /** Asks whether to publish the team, and whether to notify the players. Returns undefined if the person cancels. */
  async askToSetLive(
    event: EventFixture,
    team: readonly EventUser[],
  ): Promise<'notify' | 'quietly' | undefined> {
    const counts = { selectedCount: team.filter(isPlayer).length, draftCount: team.filter(isDraft).length };
    const first = this.language.text('events.detail.setTeamsheetLiveMessage', counts);
    const isHidden = !!event.publishOptions?.draftEvent;
    const isSure = await this.alerts.confirm(
      'events.detail.setTeamsheetLiveQuery',
      isHidden ? `${first} ${this.language.text('events.detail.draftEventVisible')}` : first,
      'events.detail.yes',
      'events.detail.no',
    );
    if (!isSure) return undefined;
    return this.alerts.ask(
      'events.detail.settingTeamsheetLive',
      this.language.text('events.detail.setLiveNotificationMessage', counts),
      { notify: 'events.detail.setLiveNotify', quietly: 'events.detail.setLive' },
    );
  }

  /**
   * Selects the players of the draft, then says how many play and who couldn't be selected. Returns false if nobody was
   * selected.
   */
  async setTeamsheetList(
    notify: boolean,
    asked: readonly EventUser[],
    event: EventFixture,
  ): Promise<boolean> {
    const team = await this.withoutRemovedPlayers(asked, event);
    if (!team.length) return false;

    const drafts = team.filter(isDraft);
    const said = new Map(asked.map((place) => [place.userAccountId, currentResponse(place)]));
    // Players who have said "No" in the meantime stay in the draft, so that the manager sees it.
    const hasDeclined = (place: EventUser) =>
      currentResponse(place) === 'No' && said.get(place.userAccountId) !== 'No';
    // Selections can wait on the device for a network. Not so for a hidden event, because it would still be hidden when
    // its players are notified.
    const persisted = !event.publishOptions?.draftEvent;
    const answers = await Promise.all(
      drafts.map((place) => {
        const { userAccountId: id, position } = place;
        if (hasDeclined(place)) return false;
        return this.events.selectForEvent(event.eventFixtureId, id, notify, position, { persisted });
      }),
    );
    const left = drafts.filter((_, index) => !answers[index]);
    const names = left.map(({ contact }) => `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`);
    const missing = this.language.text('events.detail.notSetLive', { names: names.join(', ') });
    if (left.length && left.length === drafts.length) {
      // If the server refused the others, the person has already been told why.
      if (left.some(hasDeclined)) {
        void this.toasts.presentToastWithOptions(missing);
      }
      return false;
    }

    const selectedCount = team.length - left.length;
    const done = this.language.text('events.detail.playersSelected', { selectedCount });
    if (left.length) {
      void this.toasts.presentToastWithOptions(missing, done);
    } else {
      // Offer to write a post about the finished team.
      const way = {
        text: 'events.detail.makePost',
        action: () => this.pageOpener.open({ ...graphicsLink, funcData: { event } }),
      };
      void this.toasts.presentToast(done, undefined, way);
    }
    // The players have been notified, so they have to see the event.
    if (event.publishOptions?.draftEvent) {
      await this.setDraft(event, false);
    }
    return true;
  }

  /**
   * The team without people whom another manager has removed since the person was asked. It also has the latest
   * positions.
   */
  private async withoutRemovedPlayers(
    team: readonly EventUser[],
    { eventFixtureId }: EventFixture,
  ): Promise<EventUser[]> {
    await this.events.loadInvitedOrStored(eventFixtureId);
    // This includes changes that are still being sent.
    const places = this.events.findEvent(eventFixtureId)?.eventUsersData?.data;
    if (!places) return [...team];
    const now = new Map(places.map((place) => [place.userAccountId, place]));
    return team.flatMap((before) => {
      const place = now.get(before.userAccountId);
      return isDraftSelected(place) || isSelected(place) ? { ...before, ...place } : [];
    });
  }

  /** Hides the event from invited people, or shows it to them. */
  async setDraft(event: EventFixture, draftEvent: boolean): Promise<boolean> {
    return !!(await this.events.changeOptions(event, { publishOptions: { draftEvent } }));
  }
}

/** Whether a player is in the draft, but not yet selected. */
export function isDraft(eventUser: EventUser): boolean {
  return isDraftSelected(eventUser) && !isSelected(eventUser);
}
