import { inject, Injectable } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import type { EventFixture, EventUser } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { graphics } from './graphics';
import { isPlayer } from './invitee-lists';

/** Turns the draft of a team into the team. */
@Injectable({ providedIn: 'root' })
export class TeamsheetService {
  private readonly events = inject(EventFixtureService);
  private readonly alerts = inject(AlertsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);

  /** Asks whether, and whether to tell the players; undefined when the person turned back. */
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

  /** Says in the end how many play, and who couldn't be set live. False when that was nobody. */
  async setTeamsheetList(
    notify: boolean,
    asked: readonly EventUser[],
    event: EventFixture,
  ): Promise<boolean> {
    const team = await this.stillIn(asked, event);
    if (!team.length) return false;

    const drafts = team.filter(isDraft);
    const said = new Map(asked.map((place) => [place.userAccountId, currentResponse(place)]));
    // Who has said "No" since stays in the draft, so that the person sees it.
    const hasDeclined = (place: EventUser) =>
      currentResponse(place) === 'No' && said.get(place.userAccountId) !== 'No';
    // A team may be picked without a network. Who was told of a hidden event has to find it, so both wait together.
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
      // Why the server refused others, the person was told.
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
      // A team that stands is worth a post.
      const way = {
        text: 'events.detail.makePost',
        go: () => this.pageOpener.open({ ...graphics, funcData: { event } }),
      };
      void this.toasts.presentToast(done, undefined, way);
    }
    // Those who are in the team have been told of it.
    if (event.publishOptions?.draftEvent) {
      await this.makeDraft(event, false);
    }
    return true;
  }

  /** Another manager may have taken somebody out, or given them another position, since the person was asked. */
  private async stillIn(team: readonly EventUser[], { eventFixtureId }: EventFixture): Promise<EventUser[]> {
    await this.events.invitedTo(eventFixtureId);
    // With what this device has yet to send.
    const places = this.events.find(eventFixtureId)?.eventUsersData?.data;
    if (!places) return [...team];
    const now = new Map(places.map((place) => [place.userAccountId, place]));
    return team.flatMap((before) => {
      const place = now.get(before.userAccountId);
      return isDraftSelected(place) || isSelected(place) ? { ...before, ...place } : [];
    });
  }

  /** Hides the event from those who are invited, or shows it to them. */
  async makeDraft(event: EventFixture, draftEvent: boolean): Promise<boolean> {
    return !!(await this.events.changeOptions(event, { publishOptions: { draftEvent } }));
  }
}

/** Picked, but nobody was told yet. */
export function isDraft(eventUser: EventUser): boolean {
  return isDraftSelected(eventUser) && !isSelected(eventUser);
}
