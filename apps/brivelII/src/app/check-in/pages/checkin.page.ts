import {
  afterNextRender,
  Component,
  computed,
  effect,
  inject,
  Injector,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName } from '@common/members';
import { HOCKEY } from '@common/sports';
import type { VenueEvent } from '@common/wire/check-in';
import type { RadioGroupCustomEvent, SegmentCustomEvent } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { CheckinEventComponent } from '../components/checkin-event.component';
import { type PersonForm, PersonFormComponent } from '../components/person-form.component';
import {
  type Attendee,
  CheckInPeopleService,
  findTeamEvent,
  toCheckInContact,
} from '../data/check-in-people.service';
import type { CheckInContact, CheckInRecord, HereTo, PersonValues, Who } from '../data/check-in-record';
import { CheckInStackService } from '../data/check-in-stack.service';
import { CheckInService } from '../data/check-in.service';
import { UnfinishedCheckInService } from '../data/unfinished-check-in.service';
import { AddPersonPage } from './add-person.page';
import { CheckinConfirmPage } from './checkin-confirm.page';

/** The questions of a check-in in their order: who is there, why, and for which event. */
const Steps = { person: 1, reason: 2, event: 3 } as const;

/** Asks who is there, why, and for which event. Each answer shows the next question. */
@Component({
  selector: 'app-checkin',
  imports: [ionic, CheckinEventComponent, PersonFormComponent, TranslatePipe, UserImageComponent],
  templateUrl: './checkin.page.html',
  styleUrl: './checkin.page.css',
  host: {
    '(window:pagehide)': 'storeUnfinishedCheckIn()',
    '(document:visibilitychange)': 'storeUnfinishedCheckIn()',
  },
})
export class CheckinPage implements OnInit {
  private readonly injector = inject(Injector);
  private readonly checkIns = inject(CheckInService);
  private readonly people = inject(CheckInPeopleService);
  private readonly stack = inject(IonNav);
  private readonly steps = inject(CheckInStackService);
  private readonly unfinished = inject(UnfinishedCheckInService);
  private readonly user = toSignal(inject(UserAccountService).currentUser);

  protected readonly currentUser = computed(() => (this.user()?.userAccountId ? this.user() : undefined));
  /**
   * The name of the signed-in person. It stands in place of "Myself", because a volunteer may hand their device to visitors
   * at the gate.
   */
  protected readonly ownName = computed(() => {
    const user = this.currentUser();
    return user && fullName(user);
  });
  protected readonly theData = this.checkIns.getLocationData();
  protected readonly hasEvents = !!this.theData?.eventFixtures.length;
  protected readonly playIcon =
    this.theData?.club.sportCodeId === HOCKEY ? 'tennisball-outline' : 'football-outline';

  protected readonly currentRecord = signal<CheckInRecord | undefined>(undefined);
  protected readonly step = signal<1 | 2 | 3>(Steps.person);
  protected readonly theForm = signal<{ form: PersonForm; isValid: boolean } | undefined>(undefined);
  /** What was typed before the page was loaded again. */
  protected readonly typed = signal<PersonValues | undefined>(undefined);
  /** The member's dependants. Undefined until they are loaded. */
  private readonly dependants = signal<Attendee[] | undefined>(undefined);
  /** What was typed about somebody whom the member is adding. */
  private readonly personBeingAdded = signal<PersonValues | undefined>(undefined);
  /** The details of somebody whom the member has added. */
  private readonly addedPerson = signal<PersonValues | undefined>(undefined);
  protected readonly addedOne = computed(() => !!this.addedPerson());
  protected readonly selectedTarget = signal<number | undefined>(undefined);
  protected readonly currentView = signal<'home' | 'away'>('home');
  protected readonly noEventListed = signal(false);
  protected readonly selectedEvent = signal<VenueEvent | undefined>(undefined);
  private lastHereTo?: HereTo;
  /** True once the person has opened the last step, from which the check-in is sent. */
  private isConfirming = false;
  private readonly content = viewChild.required(IonContent);

  /** The people whom the member can check in without typing their name. */
  protected readonly chooseTargetContacts = computed((): Attendee[] => {
    const user = this.currentUser();
    if (!user) return [];

    const addedPerson = this.addedPerson();
    if (this.currentRecord()?.who === 'myself') return [user];

    const dependants = this.dependants() ?? [];
    return addedPerson ? [...dependants, toAttendee(addedPerson)] : dependants;
  });
  protected readonly isLoadingPeople = computed(() => {
    const isForSomebodyElse = this.currentRecord()?.who === 'someoneElse';
    return !!this.currentUser() && !this.dependants() && isForSomebodyElse;
  });
  /** Whether to show the form for a name, because there is nobody to choose. */
  protected readonly enterDetails = computed(() => {
    const hasNobodyToChoose = !this.isLoadingPeople() && !this.chooseTargetContacts().length;
    return !!this.theForm() || hasNobodyToChoose;
  });
  /** The events to choose from, if the person has come to take part in one. */
  protected readonly eventFixturesData = computed(() => {
    if (this.currentRecord()?.hereTo !== 'play' || !this.theData) return undefined;

    const selectedId = this.selectedEvent()?.eventFixtureId;
    const events = this.theData.eventFixtures.map((event) => ({
      ...event,
      selected: event.eventFixtureId === selectedId,
    }));
    return {
      homeEvents: events.filter(({ homeFixture }) => homeFixture !== 'Away'),
      awayEvents: events.filter(({ homeFixture }) => homeFixture === 'Away'),
    };
  });
  protected readonly shownEvents = computed(() => {
    const { homeEvents = [], awayEvents = [] } = this.eventFixturesData() ?? {};
    if (!awayEvents.length) return homeEvents;
    if (!homeEvents.length) return awayEvents;
    return this.currentView() === 'home' ? homeEvents : awayEvents;
  });
  protected readonly canContinue = computed(() => {
    if (this.step() === Steps.event) {
      const needsEvent = !!this.eventFixturesData();
      return !needsEvent || this.noEventListed() || !!this.selectedEvent();
    }
    return this.step() === Steps.person && !!this.theForm()?.isValid;
  });

  constructor() {
    const { injector } = this;
    const scrollToBottom = () => void this.content().scrollToBottom(200);
    // Scroll to the next question, which appears below the last answer.
    effect(() => {
      if (this.step() > Steps.person) {
        afterNextRender(() => setTimeout(scrollToBottom, 50), { injector });
      }
    });
  }

  async ngOnInit(): Promise<void> {
    this.restoreUnfinishedCheckIn();
    effect(() => this.storeUnfinishedCheckIn(), { injector: this.injector });
    this.dependants.set(await this.people.loadDependants());
  }

  /** Restores an unfinished check-in after the page was loaded again. */
  private restoreUnfinishedCheckIn(): void {
    const checkIn = this.unfinished.takeCheckIn(this.sessionKey());
    if (!checkIn) return;

    this.currentRecord.set(checkIn.record);
    this.lastHereTo = checkIn.record?.hereTo;
    this.step.set(checkIn.step);
    this.typed.set(checkIn.typed);
    this.addedPerson.set(checkIn.added);
    this.selectedTarget.set(checkIn.selectedTarget);
    const events = this.theData?.eventFixtures ?? [];
    this.selectedEvent.set(events.find(({ eventFixtureId }) => eventFixtureId === checkIn.eventFixtureId));
    this.noEventListed.set(checkIn.noEventListed);
    const personBeingAdded = checkIn.adding;
    if (personBeingAdded) {
      afterNextRender(() => void this.addPerson(personBeingAdded), { injector: this.injector });
    }
  }

  /**
   * After a check-in, prepares the page for the next person. The reason and the event stay selected, because people who
   * check in together often have the same ones.
   */
  ionViewWillEnter(): void {
    this.personBeingAdded.set(undefined);
    if (!this.isDone()) return;

    this.isConfirming = false;
    this.currentRecord.set(undefined);
    this.typed.set(undefined);
    this.selectedTarget.set(undefined);
    this.addedPerson.set(undefined);
    this.theForm.set(undefined);
    this.step.set(Steps.person);
  }

  protected setCheckIn(event: Event, field: 'who', value: Who): void;
  protected setCheckIn(event: Event, field: 'hereTo', value: HereTo): void;
  protected setCheckIn(_: Event, field: 'who' | 'hereTo', value: string): void {
    if (field === 'who') {
      this.chooseWho(value as Who);
    } else {
      void this.chooseReason(value as HereTo);
    }
  }

  private chooseWho(who: Who): void {
    if (this.currentRecord()?.who === who) return;

    this.theForm.set(undefined);
    this.typed.set(undefined);
    this.selectedTarget.set(undefined);
    this.step.set(Steps.person);
    const user = this.currentUser();
    const isNextVisitor = who === 'myself' && !user && !!this.checkIns.getMasterRecord();
    if (isNextVisitor) {
      // On a club's tablet, the next person also chooses "myself", but may have another reason.
      this.resetReason();
    }
    this.currentRecord.set({ who, hereTo: this.lastHereTo });
    if (who === 'myself' && user) {
      this.selectedTarget.set(user.userAccountId);
      this.setContact(toCheckInContact(user));
      this.step.set(this.isReasonKnown() ? Steps.event : Steps.reason);
    }
  }

  private resetReason(): void {
    this.lastHereTo = undefined;
    this.selectedEvent.set(undefined);
    this.noEventListed.set(false);
  }

  private async chooseReason(hereTo: HereTo): Promise<void> {
    this.lastHereTo = hereTo;
    this.currentRecord.update((record) => record && { ...record, hereTo });
    this.step.set(Steps.event);
    if (hereTo === 'watch') {
      await this.confirm();
    }
  }

  protected formChange(form: PersonForm): void {
    this.theForm.set({ form, isValid: form.valid });
    if (this.step() === Steps.person) return;

    if (form.valid) {
      this.setContact(readContact(form));
    } else {
      // The details aren't complete any more, so the person has to begin again with the first step.
      this.step.set(Steps.person);
    }
  }

  protected async personSelected({ detail }: RadioGroupCustomEvent<number>): Promise<void> {
    const selectedId = detail.value;
    const person = this.chooseTargetContacts().find(({ userAccountId }) => userAccountId === selectedId);
    if (!person || this.selectedTarget() === selectedId) return;

    this.selectedTarget.set(selectedId);
    this.setContact(toCheckInContact(person));
    this.selectTeamEvent(person);
    await this.goToNextStep();
  }

  /** Selects the event of a child's own team, even if the previous person came for another one. */
  private selectTeamEvent(person: Attendee): void {
    if (!person.addressLabels || !this.currentRecord()?.hereTo) return;

    const previousEvent = this.selectedEvent();
    const teamEvent = findTeamEvent(person, this.theData?.eventFixtures ?? [], previousEvent);
    if (teamEvent) {
      this.lastHereTo = 'play';
      this.currentRecord.update((record) => record && { ...record, hereTo: 'play' });
      this.selectEvent(teamEvent);
    } else if (previousEvent?.eventType !== 'Social') {
      this.selectedEvent.set(undefined);
    }
  }

  protected segmentChanged({ detail }: SegmentCustomEvent): void {
    this.currentView.set(detail.value === 'away' ? 'away' : 'home');
  }

  protected toggleNoEvent(): void {
    this.noEventListed.update((isNotListed) => !isNotListed);
    this.selectedEvent.set(undefined);
  }

  protected selectEvent(event: VenueEvent): void {
    this.selectedEvent.set(event);
    this.noEventListed.set(false);
  }

  /** Opens the form for somebody whom the club doesn't know. */
  protected async addPerson(typed?: PersonValues): Promise<void> {
    await this.steps.push(this.stack, AddPersonPage, {
      typed,
      typing: (values: PersonValues) => this.personBeingAdded.set(values),
      done: (form: PersonForm) => this.selectAddedPerson(form),
    });
  }

  protected async continue(): Promise<void> {
    if (this.step() === Steps.event) {
      await this.confirm();
      return;
    }

    const personForm = this.theForm();
    if (personForm?.isValid) {
      this.setContact(readContact(personForm.form));
      await this.goToNextStep();
    }
  }

  /** Whether the check-in is finished, and the page that confirms it is still open. */
  private isDone(): boolean {
    return this.isConfirming && !this.checkIns.getCurrentRecord();
  }

  protected storeUnfinishedCheckIn(): void {
    this.unfinished.storeCheckIn(this.sessionKey(), {
      record: this.isDone() ? undefined : this.currentRecord(),
      step: this.step(),
      typed: this.theForm()?.form.getRawValue(),
      adding: this.personBeingAdded(),
      added: this.addedPerson(),
      selectedTarget: this.selectedTarget(),
      eventFixtureId: this.selectedEvent()?.eventFixtureId,
      noEventListed: this.noEventListed(),
    });
  }

  /** Identifies the venue and the signed-in person. Only they can continue an unfinished check-in. */
  private sessionKey(): string {
    const userId = this.currentUser()?.userAccountId ?? 0;
    return `${this.theData?.address.kestroUrl} ${userId}`;
  }

  /** Goes to the next question, or to the last step if nothing is left to ask. */
  private async goToNextStep(): Promise<void> {
    const isReasonKnown = this.isReasonKnown();
    this.step.set(isReasonKnown ? Steps.event : Steps.reason);
    if (isReasonKnown && this.canContinue()) {
      await this.confirm();
    }
  }

  /** Whether the person has said why they are here. If the venue has no events, this isn't asked. */
  private isReasonKnown(): boolean {
    return !this.hasEvents || !!this.currentRecord()?.hereTo;
  }

  /**
   * Sets the person's details, but keeps the time if it is still the same person. If the time is the same, the server
   * knows that this is another attempt, and not another visit.
   */
  private setContact(contact: CheckInContact): void {
    this.currentRecord.update((record) => {
      if (!record) return undefined;

      const previousContact = record.contact;
      const isSamePerson = previousContact?.userAccountId === contact.userAccountId;
      const checkIn = isSamePerson ? previousContact.checkIn : contact.checkIn;
      return { ...record, contact: { ...contact, checkIn } };
    });
  }

  private async selectAddedPerson(form: PersonForm): Promise<void> {
    this.addedPerson.set(form.getRawValue());
    this.selectedTarget.set(0);
    this.setContact(readContact(form));
    await this.goToNextStep();
  }

  private async confirm(): Promise<void> {
    const record = this.currentRecord();
    if (!record?.contact) return;

    const eventFixture = record.hereTo === 'play' ? this.selectedEvent() : undefined;
    this.checkIns.saveCurrentRecord({ ...record, eventFixture });
    this.isConfirming = true;
    await this.steps.push(this.stack, CheckinConfirmPage);
  }
}

function toAttendee({ firstName, lastName, email, number }: PersonValues): Attendee {
  const mobiles = [{ number, mobileVerified: false }];
  return { userAccountId: 0, firstName, lastName, email, mobiles };
}

function readContact(form: PersonForm): CheckInContact {
  const values = form.getRawValue();
  const firstName = values.firstName.trim();
  return {
    userAccountId: 0,
    name: `${firstName} ${values.lastName.trim()}`.trim(),
    firstName,
    number: values.number,
    email: values.email,
    checkIn: Date.now(),
  };
}
