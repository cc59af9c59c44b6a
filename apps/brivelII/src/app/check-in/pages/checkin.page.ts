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
import { HOCKEY } from '@common/sports';
import type { VenueEvent } from '@common/wire/check-in';
import type { RadioGroupCustomEvent, SegmentCustomEvent } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { CheckinEventComponent } from '../components/checkin-event.component';
import { type PersonForm, PersonFormComponent } from '../components/person-form.component';
import { type Attendee, CheckInPeopleService, contactOf, ownEvent } from '../data/check-in-people.service';
import type { CheckInContact, CheckInRecord, HereTo, PersonValues, Who } from '../data/check-in-record';
import { CheckInStackService } from '../data/check-in-stack.service';
import { CheckInService } from '../data/check-in.service';
import { UnfinishedCheckInService } from '../data/unfinished-check-in.service';
import { AddPersonPage } from './add-person.page';
import { CheckinConfirmPage } from './checkin-confirm.page';

/** The steps of a check-in: who is there, why, and for which event. */
@Component({
  selector: 'app-checkin',
  imports: [ionic, CheckinEventComponent, PersonFormComponent, TranslatePipe, UserImageComponent],
  templateUrl: './checkin.page.html',
  styleUrl: './checkin.page.css',
  host: { '(window:pagehide)': 'keep()', '(document:visibilitychange)': 'keep()' },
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
  protected readonly theData = this.checkIns.getLocationData();
  protected readonly hasEvents = !!this.theData?.eventFixtures.length;
  protected readonly playIcon =
    this.theData?.club.sportCodeId === HOCKEY ? 'tennisball-outline' : 'football-outline';

  protected readonly currentRecord = signal<CheckInRecord | undefined>(undefined);
  /** Step 1 asks for the person, step 2 for the reason, and step 3 for the event. */
  protected readonly step = signal<1 | 2 | 3>(1);
  protected readonly theForm = signal<{ form: PersonForm; isValid: boolean } | undefined>(undefined);
  /** What was typed before the page was loaded again. */
  protected readonly typed = signal<PersonValues | undefined>(undefined);
  /** The member's dependants. Undefined until they are loaded. */
  private readonly dependants = signal<Attendee[] | undefined>(undefined);
  private readonly adding = signal<PersonValues | undefined>(undefined);
  private readonly added = signal<PersonValues | undefined>(undefined);
  protected readonly addedOne = computed(() => !!this.added());
  protected readonly selectedTarget = signal<number | undefined>(undefined);
  protected readonly currentView = signal<'home' | 'away'>('home');
  protected readonly noEventListed = signal(false);
  protected readonly selectedEvent = signal<VenueEvent | undefined>(undefined);
  private lastHereTo?: HereTo;
  /** Whether the last step was opened, so that the check-in may be finished. */
  private isConfirming = false;
  private readonly content = viewChild.required(IonContent);

  protected readonly chooseTargetContacts = computed((): Attendee[] => {
    const user = this.currentUser();
    if (!user) return [];
    const added = this.added();
    return this.currentRecord()?.who === 'myself'
      ? [user]
      : [...(this.dependants() ?? []), ...(added ? [attendeeOf(added)] : [])];
  });
  protected readonly awaitsPeople = computed(
    () => !!this.currentUser() && !this.dependants() && this.currentRecord()?.who === 'someoneElse',
  );
  /** Whether to show the form for a name, because there is nobody to choose. */
  protected readonly enterDetails = computed(
    () => !!this.theForm() || (!this.awaitsPeople() && !this.chooseTargetContacts().length),
  );
  /** The events to choose from, if the person has come to take part in one. */
  protected readonly eventFixturesData = computed(() => {
    if (this.currentRecord()?.hereTo !== 'play' || !this.theData) return undefined;
    const chosen = this.selectedEvent()?.eventFixtureId;
    const events = this.theData.eventFixtures.map((event) => ({
      ...event,
      selected: event.eventFixtureId === chosen,
    }));
    return {
      homeEvents: events.filter(({ homeFixture }) => homeFixture !== 'Away'),
      awayEvents: events.filter(({ homeFixture }) => homeFixture === 'Away'),
    };
  });
  protected readonly shownEvents = computed(() => {
    const { homeEvents = [], awayEvents = [] } = this.eventFixturesData() ?? {};
    const isHome = awayEvents.length === 0 || (homeEvents.length > 0 && this.currentView() === 'home');
    return isHome ? homeEvents : awayEvents;
  });
  protected readonly mayContinue = computed(() => {
    if (this.step() === 3) return !this.eventFixturesData() || this.noEventListed() || !!this.selectedEvent();
    return this.step() === 1 && !!this.theForm()?.isValid;
  });

  constructor() {
    const { injector } = this;
    // Scroll to the next question, which appears below the last answer.
    effect(() => {
      if (this.step() > 1) {
        afterNextRender(() => setTimeout(() => void this.content().scrollToBottom(200), 50), { injector });
      }
    });
  }

  async ngOnInit(): Promise<void> {
    this.takeUp();
    effect(() => this.keep(), { injector: this.injector });
    this.dependants.set(await this.people.dependants());
  }

  /**
   * After a check-in, prepares the page for the next person. The reason and the event stay, because they probably came
   * together.
   */
  ionViewWillEnter(): void {
    this.adding.set(undefined);
    if (!this.isDone()) return;

    this.isConfirming = false;
    this.currentRecord.set(undefined);
    this.typed.set(undefined);
    this.selectedTarget.set(undefined);
    this.added.set(undefined);
    this.theForm.set(undefined);
    this.step.set(1);
  }

  protected setCheckIn(event: Event, field: 'who', value: Who): void;
  protected setCheckIn(event: Event, field: 'hereTo', value: HereTo): void;
  protected setCheckIn(_: Event, field: 'who' | 'hereTo', value: string): void {
    if (field === 'who') {
      this.chooseWho(value as Who);
    } else {
      void this.chooseWhy(value as HereTo);
    }
  }

  protected formChange(form: PersonForm): void {
    this.theForm.set({ form, isValid: form.valid });
    // If the details aren't complete any more, begin again with the first step.
    if (this.step() > 1 && !form.valid) {
      this.step.set(1);
    } else if (this.step() > 1) {
      this.setContact(typedContact(form));
    }
  }

  protected async personSelected({ detail: { value } }: RadioGroupCustomEvent<number>): Promise<void> {
    const person = this.chooseTargetContacts().find(({ userAccountId }) => userAccountId === value);
    if (!person || this.selectedTarget() === value) return;

    this.selectedTarget.set(value);
    this.setContact(contactOf(person));
    this.takeOwnEvent(person);
    await this.goOn();
  }

  protected segmentChanged({ detail }: SegmentCustomEvent): void {
    this.currentView.set(detail.value === 'away' ? 'away' : 'home');
  }

  protected toggleNoEvent(): void {
    this.noEventListed.update((isOn) => !isOn);
    this.selectedEvent.set(undefined);
  }

  protected selectEvent(event: VenueEvent): void {
    this.selectedEvent.set(event);
    this.noEventListed.set(false);
  }

  protected async addPerson(typed?: PersonValues): Promise<void> {
    const done = (form: PersonForm) => this.addTyped(form);
    const typing = (values: PersonValues) => this.adding.set(values);
    await this.steps.push(this.stack, AddPersonPage, { done, typed, typing });
  }

  protected async continue(): Promise<void> {
    const typed = this.theForm();
    if (this.step() === 3) return this.confirm();
    if (!typed?.isValid) return;
    this.setContact(typedContact(typed.form));
    await this.goOn();
  }

  /** Whether the check-in is finished, and the page that confirms it is still open. */
  private isDone(): boolean {
    return this.isConfirming && !this.checkIns.getCurrentRecord();
  }

  protected keep(): void {
    this.unfinished.keep(this.where(), {
      record: this.isDone() ? undefined : this.currentRecord(),
      step: this.step(),
      typed: this.theForm()?.form.getRawValue(),
      adding: this.adding(),
      added: this.added(),
      selectedTarget: this.selectedTarget(),
      eventFixtureId: this.selectedEvent()?.eventFixtureId,
      noEventListed: this.noEventListed(),
    });
  }

  private where(): string {
    return `${this.theData?.address.kestroUrl} ${this.currentUser()?.userAccountId ?? 0}`;
  }

  /** Restores an unfinished check-in after the page was loaded again. */
  private takeUp(): void {
    const left = this.unfinished.take(this.where());
    if (!left) return;

    this.currentRecord.set(left.record);
    this.lastHereTo = left.record?.hereTo;
    this.step.set(left.step);
    this.typed.set(left.typed);
    this.added.set(left.added);
    this.selectedTarget.set(left.selectedTarget);
    const events = this.theData?.eventFixtures ?? [];
    this.selectedEvent.set(events.find(({ eventFixtureId }) => eventFixtureId === left.eventFixtureId));
    this.noEventListed.set(left.noEventListed);
    const { adding } = left;
    if (adding) {
      afterNextRender(() => void this.addPerson(adding), { injector: this.injector });
    }
  }

  private chooseWho(who: Who): void {
    if (this.currentRecord()?.who === who) return;

    this.theForm.set(undefined);
    this.typed.set(undefined);
    this.selectedTarget.set(undefined);
    this.step.set(1);
    const user = this.currentUser();
    // On a club's tablet, the next person also chooses "myself", but may have another reason.
    if (who === 'myself' && !user && this.checkIns.getMasterRecord()) {
      this.forgetWhy();
    }
    this.currentRecord.set({ who, hereTo: this.lastHereTo });
    if (who !== 'myself' || !user) return;

    this.selectedTarget.set(user.userAccountId);
    this.setContact(contactOf(user));
    this.step.set(this.isDecided() ? 3 : 2);
  }

  private forgetWhy(): void {
    this.lastHereTo = undefined;
    this.selectedEvent.set(undefined);
    this.noEventListed.set(false);
  }

  private async chooseWhy(hereTo: HereTo): Promise<void> {
    this.lastHereTo = hereTo;
    this.currentRecord.update((record) => record && { ...record, hereTo });
    this.step.set(3);
    if (hereTo === 'watch') {
      await this.confirm();
    }
  }

  /** Goes to the next question, or to the last step if nothing is left to ask. */
  private async goOn(): Promise<void> {
    const isDecided = this.isDecided();
    this.step.set(isDecided ? 3 : 2);
    if (isDecided && this.mayContinue()) {
      await this.confirm();
    }
  }

  /** Whether the reason is already known, or the venue has no events. */
  private isDecided(): boolean {
    return !this.hasEvents || !!this.currentRecord()?.hereTo;
  }

  /** Chooses the event of a child's own team, even if the previous person came for another one. */
  private takeOwnEvent(person: Attendee): void {
    if (!person.addressLabels || !this.currentRecord()?.hereTo) return;

    const before = this.selectedEvent();
    const event = ownEvent(person, this.theData?.eventFixtures ?? [], before);
    if (!event) return before?.eventType === 'Social' ? undefined : this.selectedEvent.set(undefined);

    this.lastHereTo = 'play';
    this.currentRecord.update((record) => record && { ...record, hereTo: 'play' });
    this.selectEvent(event);
  }

  /**
   * Sets the person's details, but keeps the time if it is still the same person. By this time, the server
   * distinguishes another try from another visit.
   */
  private setContact(contact: CheckInContact): void {
    this.currentRecord.update((record) => {
      const known = record?.contact;
      const checkIn = known?.userAccountId === contact.userAccountId ? known.checkIn : contact.checkIn;
      return record && { ...record, contact: { ...contact, checkIn } };
    });
  }

  private async addTyped(form: PersonForm): Promise<void> {
    this.added.set(form.getRawValue());
    this.selectedTarget.set(0);
    this.setContact(typedContact(form));
    await this.goOn();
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

function attendeeOf({ firstName, lastName, email, number }: PersonValues): Attendee {
  return { userAccountId: 0, firstName, lastName, email, mobiles: [{ number, mobileVerified: false }] };
}

function typedContact(form: PersonForm): CheckInContact {
  const { firstName, lastName, number, email } = form.getRawValue();
  const name = `${firstName.trim()} ${lastName.trim()}`.trim();
  return { userAccountId: 0, name, firstName: firstName.trim(), number, email, checkIn: Date.now() };
}
