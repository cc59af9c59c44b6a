import { inject, Injectable } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { type ModalStyle, bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { editEvent, eventTypePicker, multipleMatchesForm, oneOrMany } from '../events.screens';
import { EventRightsService } from './event-rights.service';
import { blankEvent, blankFixtures } from './new-events';

/** A modal in the middle of a wide window, as large as its form needs it. */
const centredModal: ModalStyle = { cssClass: 'modal-fullscreen-center', backdropDismiss: false };

/** Opens the forms for new and existing events. */
@Injectable({ providedIn: 'root' })
export class AddEditEventService {
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);

  /** Asks which kind of event to create, and opens its form. */
  async addEvent(): Promise<void> {
    this.userActions.record('tappedAddEventButton');
    if (!this.eventRights.isManager()) return this.toasts.presentToast('events.newEvent.managersOnly');

    const chosen = await this.modals.open(eventTypePicker, {}, bottomSheet);
    if (!chosen) return;

    const user = this.account.getCurrentUser();
    if (chosen.eventType !== 'Fixture') {
      if (!(await this.teamChooser.hasTeams(user, chosen.eventType))) return;
      return chosen.eventType === 'Training' ? this.startTraining() : this.startSocial();
    }

    const { eventType } = chosen;
    const team =
      (await this.teamChooser.findOnlyTeam(user, eventType)) ??
      (await this.teamChooser.chooseTeam(user, 'event', { eventType }))?.[0];
    if (team) {
      await this.chooseOneOrMany(team);
    }
  }

  async chooseOneOrMany(theTeam: ContactLabel): Promise<void> {
    const voucherAdmin = this.rights().canManageAllEvents;
    const count = await this.modals.open(oneOrMany, { theTeam, voucherAdmin }, bottomSheet);
    if (count === 'one') {
      this.userActions.record('hasViewedCreateSingle');
      await this.startFixture(theTeam);
    }
    if (count === 'many') {
      await this.startManyFixtures(theTeam);
    }
  }

  startFixture(team?: ContactLabel): Promise<void> {
    return this.editEvent(this.baseFixture(team));
  }

  /** A match with nothing but its team. Imported matches also begin like this. */
  baseFixture(team?: ContactLabel): EventFixture {
    const contactLabelIds = team ? [team.contactLabelId] : [];
    return { ...blankEvent('Fixture', '', this.newEventDefaults()), contactLabelIds };
  }

  startTraining(): Promise<void> {
    const title = this.language.text('events.newEvent.Training');
    return this.editEvent(blankEvent('Training', title, this.newEventDefaults()), undefined, {
      sendPrompts: false,
    });
  }

  startSocial(): Promise<void> {
    return this.editEvent(
      blankEvent('Social', this.language.text('events.newEvent.Social'), this.newEventDefaults()),
    );
  }

  async startManyFixtures(theTeam: ContactLabel): Promise<void> {
    const title = this.language.text('events.newEvent.multipleFixtures.defaultTitle');
    const event = blankFixtures(theTeam, title, this.newEventDefaults());
    const next = await this.modals.open(multipleMatchesForm, { theTeam, event }, centredModal);
    if (next === 'one') {
      await this.startFixture(theTeam);
    } else if (next === 'many') {
      await this.startManyFixtures(theTeam);
    }
  }

  /**
   * Opens the form for a new event, or for an existing one. With `sendReminders`, it only reminds people who haven't
   * answered.
   */
  async editEvent(
    externalEvent?: EventFixture,
    eventFixtureId = -1,
    how: { sendReminders?: boolean; sendPrompts?: boolean } = {},
  ): Promise<void> {
    const id = externalEvent?.eventFixtureId ?? eventFixtureId;
    const look = id > 0 ? { ...sidePanel, backdropDismiss: false } : centredModal;
    await this.modals.open(editEvent, { eventFixtureId: id, externalEvent, ...how }, look);
  }

  private newEventDefaults() {
    const user = this.account.getCurrentUser();
    return { user, club: this.account.clubService.getCurrentClub(), now: this.dates.getLocal() };
  }
}
