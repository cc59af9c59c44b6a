/*
 * Signs in from the values in the page's URL, then collects the event, its teams and its selected
 * players for the picture. Loading the team waits on signals of the view service: once both the
 * invitees and the teams are there, it fetches the players' contacts and then hands everything to
 * the publish loader. That order matters, because the players are read back from the view with
 * their contacts attached.
 */
import { effect, inject, Injector, Service } from '@angular/core';
import { ActivatedRoute } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { calcBackgroundImage, isSelected } from '@common/events';
import type { EventUser } from '@common/wire/events';
import { EventViewService } from './event-view.service';

/** Prepares the page of an event for the automated browser that makes a picture of it. */
@Service({ autoProvided: false })
export class EventPictureService {
  private readonly view = inject(EventViewService);
  private readonly publishing = inject(EventPublishService);
  private readonly addressBook = inject(AddressBookService);
  private readonly route = inject(ActivatedRoute);
  private readonly injector = inject(Injector);

  /** Signs in the automated browser. The page's URL contains the member whose account it uses. */
  async initPuppet(): Promise<boolean> {
    const { params, queryParams } = this.route.snapshot;
    // Path parameters win over query parameters of the same name.
    const parameters: Record<string, string | undefined> = { ...queryParams, ...params };
    const { e = '', uaId, userHash = '', clubCode = '', eventFixtureId } = parameters;
    const userAccountId = Number(uaId);
    const eventId = Number(eventFixtureId);
    // A missing or non-numeric id becomes NaN and an empty one 0, so both count as incomplete, as
    // does an id of 0.
    const isComplete = e && userAccountId && userHash && clubCode && eventId;
    if (!isComplete) return false;
    return this.publishing.initPuppet(userAccountId, userHash, clubCode, eventId, encodeURIComponent(e));
  }

  /** Loads the selected players one by one, because the club's members aren't synced for a picture. */
  loadTeam(): void {
    const loadOnce = effect(
      () => {
        const invitees = this.view.event()?.eventUsersData?.data;
        const areTeamsLoaded = this.view.eventContactLabels().length > 0;
        if (!invitees || !areTeamsLoaded) return;

        // Later changes of the event or teams would otherwise run the effect again and load
        // everything twice. An empty list of invitees also counts as loaded.
        loadOnce.destroy();
        void this.loadPlayersAndPicture(invitees.filter(isSelected));
      },
      { injector: this.injector },
    );
  }

  private async loadPlayersAndPicture(players: EventUser[]): Promise<void> {
    await Promise.all(players.map(({ userAccountId }) => this.addressBook.getMissingContact(userAccountId)));
    await this.loadPublishEvent();
  }

  private async loadPublishEvent(): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const club = this.view.currentClub();
    const teams = this.view.eventContactLabels();
    const onlyTeam = teams.length === 1 ? teams[0] : undefined;
    const backgroundImage = calcBackgroundImage(event, onlyTeam, club);
    // Players whose contact is still missing are dropped here.
    const players = this.view.selectedTeam().flatMap(({ eventUser }) => eventUser.contact ?? []);
    const isTeamPublic = !!event.publishOptions?.teamsheetVisible;
    const { PublishEventLoaderService } = await import('@app/website/data/publish-event-loader.service');
    await this.injector.get(PublishEventLoaderService).loadPublishEvent({
      event,
      teams,
      sportCodeId: this.view.theSport(),
      competition: this.view.eventCompetition(),
      goalScorers: [],
      teamBG: backgroundImage === club.bannerImage ? undefined : backgroundImage,
      selectedTeam: isTeamPublic ? players : [],
    });
  }
}
