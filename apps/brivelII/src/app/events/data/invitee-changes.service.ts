import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService, type RequestOptions } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import type { EventFixture, EventType, EventUser, EventUserRequest } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { EventInviteesService } from './event-invitees.service';
import { KnownEventsService } from './known-events.service';
import { isAnswerMethod, PendingAnswersService } from './pending-answers.service';
import { StoredEventsService } from './stored-events.service';

/** The requests that change one person's entry in the list of invited people, and return the new entry. */
type InvitedUserMethod =
  | 'selectForEvent'
  | 'draftForEvent'
  | 'dropFromEvent'
  | 'setEventUserType'
  | 'userPosition'
  | 'addEventFixtureUser'
  | 'removeEventFixtureUser';

/** Sends answers and selections of invited people, and stores what the server returns. */
@Service()
export class InviteeChangesService {
  private readonly invitees = inject(EventInviteesService);
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly userActions = inject(UserActionService);
  private readonly socket = inject(WebsocketService);
  private readonly storedEvents = inject(StoredEventsService);

  private readonly storeEventUser = (eventUser: EventUser) => this.invitees.storeInvitee(eventUser);

  async sendAnswer<M extends 'respondToEvent' | 'acknowledgeSelection'>(
    method: M,
    fields: Request<M> & EventUserRequest,
    errorTitle?: string,
  ): Promise<EventUser | null> {
    try {
      const eventUser = await this.pendingAnswers.sendAnswer(method, fields, this.storeEventUser);
      // Store the answer at once, because many people then put the phone away.
      void this.store.save();
      return eventUser;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // If the person has changed to another club, their answer still reaches the server. So only a refusal needs a
      // message.
      if (error.reason === 'refused') {
        void this.toasts.presentToast(error.message, errorTitle);
        // Somebody may have taken the last place, so load the invited people again.
        this.invitees.loadInviteesSoon(fields.eventFixtureId, { forceReload: true });
      }
      return null;
    }
  }

  /** Changes one person's entry in the list of invited people. Returns false if the server refuses, after saying why. */
  async changeInvitee<M extends InvitedUserMethod>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<EventUser | false> {
    const eventUser = await toastOnError(this.toasts, this.sendAndStore(method, fields, options));
    if (!eventUser) return false;

    if (method === 'selectForEvent') {
      const isMatch = this.knownEvents.findStoredEvent(eventUser.eventFixtureId)?.eventType === 'Fixture';
      this.userActions.recordOnce(isMatch ? 'selectedTeam' : 'markedAttendance');
    }
    return eventUser;
  }

  /** Sends the change, and stores the person's new entry. Most changes are already shown while they are being sent. */
  private async sendAndStore<M extends InvitedUserMethod>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<EventUser> {
    const person = fields as Request<M> & EventUserRequest;
    const isRemoval = method === 'removeEventFixtureUser';
    const storeResult = isRemoval ? () => this.invitees.removeInvitee(person) : this.storeEventUser;
    if (isAnswerMethod(method)) return this.pendingAnswers.sendAnswer(method, person, storeResult, options);

    const answer = await this.socket.request(method, fields, options);
    const { eventUser } = answer as unknown as { eventUser: EventUser };
    await storeResult(eventUser);
    return eventUser;
  }

  async confirmTeam(eventFixtureId: number): Promise<EventFixture | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('teamConfirmed', { eventFixtureId }));
    if (!answer) return false;

    this.userActions.recordOnce('selectedTeam');
    await this.storedEvents.mergeEvents([answer.eventFixture]);
    return this.knownEvents.findEvent(eventFixtureId) ?? answer.eventFixture;
  }

  async inviteTeamsAgain(
    eventFixtureId: number,
    eventFixtureIds?: number[],
    eventTypes?: EventType[],
    contactLabelIds?: number[],
  ): Promise<EventUser[] | false> {
    const fields = { eventFixtureIds, eventTypes, contactLabelIds };
    const answer = await toastOnError(this.toasts, this.socket.request('resetEventUsers', fields));
    if (!answer) return false;

    const loadingUsers = this.invitees.loadInviteesOfEvents(answer.eventFixtureIds);
    const usersByEvent = await toastOnError(this.toasts, loadingUsers);
    return usersByEvent ? (usersByEvent.get(eventFixtureId) ?? []) : false;
  }
}
