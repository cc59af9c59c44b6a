import { inject, Service } from '@angular/core';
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
@Service()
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
    const question = this.language.text('events.detail.setTeamsheetLiveMessage', counts);
    const isHiddenEvent = !!event.publishOptions?.draftEvent;
    const isConfirmed = await this.alerts.confirm(
      'events.detail.setTeamsheetLiveQuery',
      isHiddenEvent ? `${question} ${this.language.text('events.detail.draftEventVisible')}` : question,
      'events.detail.yes',
      'events.detail.no',
    );
    if (!isConfirmed) return undefined;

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
    originalTeam: readonly EventUser[],
    event: EventFixture,
  ): Promise<boolean> {
    const team = await this.withoutRemovedPlayers(originalTeam, event);
    if (!team.length) return false;

    const originalAnswers = new Map(
      originalTeam.map((player) => [player.userAccountId, currentResponse(player)]),
    );
    // Players who have said "No" in the meantime stay in the draft, so that the manager sees it.
    const hasDeclinedSince = (player: EventUser) =>
      currentResponse(player) === 'No' && originalAnswers.get(player.userAccountId) !== 'No';
    const draftedPlayers = team.filter(isDraft);
    const results = await Promise.all(
      draftedPlayers.map((player) => !hasDeclinedSince(player) && this.selectPlayer(player, notify, event)),
    );
    const notSelected = draftedPlayers.filter((_, index) => !results[index]);
    const isNobodySelected = notSelected.length > 0 && notSelected.length === draftedPlayers.length;
    if (isNobodySelected) {
      // This message is only for players who have said "No". If the server refused others, the person has already been
      // told why.
      if (notSelected.some(hasDeclinedSince)) {
        void this.toasts.presentToastWithOptions(this.notSelectedText(notSelected));
      }
      return false;
    }

    this.showSelectedCount(team.length - notSelected.length, notSelected, event);
    // The players have been notified, so they have to see the event.
    if (event.publishOptions?.draftEvent) {
      await this.setHidden(event, false);
    }
    return true;
  }

  private selectPlayer(
    { userAccountId, position }: EventUser,
    notify: boolean,
    { eventFixtureId, publishOptions }: EventFixture,
  ): Promise<EventUser | false> {
    // Selections can wait on the device for a network. For a hidden event they can't, because its players would be
    // notified while the event is still hidden.
    const persisted = !publishOptions?.draftEvent;
    return this.events.selectForEvent(eventFixtureId, userAccountId, notify, position, { persisted });
  }

  private showSelectedCount(
    selectedCount: number,
    notSelected: readonly EventUser[],
    event: EventFixture,
  ): void {
    const message = this.language.text('events.detail.playersSelected', { selectedCount });
    if (notSelected.length) {
      void this.toasts.presentToastWithOptions(this.notSelectedText(notSelected), message);
      return;
    }

    const postButton = {
      text: 'events.detail.makePost',
      action: () => this.pageOpener.open({ ...graphicsLink, funcData: { event } }),
    };
    void this.toasts.presentToast(message, undefined, postButton);
  }

  private notSelectedText(players: readonly EventUser[]): string {
    const names = players.map(({ contact }) => `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`);
    return this.language.text('events.detail.notSetLive', { names: names.join(', ') });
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
    // These records include changes that are still being sent.
    const invited = this.events.findEvent(eventFixtureId)?.eventUsersData?.data;
    if (!invited) return [...team];

    const invitedById = new Map(invited.map((user) => [user.userAccountId, user]));
    return team.flatMap((player) => {
      const currentPlayer = invitedById.get(player.userAccountId);
      const isStillInTeam = isDraftSelected(currentPlayer) || isSelected(currentPlayer);
      return isStillInTeam ? { ...player, ...currentPlayer } : [];
    });
  }

  /** Hides the event from invited people, or shows it to them. */
  async setHidden(event: EventFixture, isHidden: boolean): Promise<boolean> {
    const savedEvent = await this.events.changeOptions(event, { publishOptions: { draftEvent: isHidden } });
    return !!savedEvent;
  }
}

/** Whether a player is in the draft, but not yet selected. */
export function isDraft(eventUser: EventUser): boolean {
  return isDraftSelected(eventUser) && !isSelected(eventUser);
}
