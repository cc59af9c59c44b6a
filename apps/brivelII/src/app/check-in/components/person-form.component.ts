/*
 * Holds the form for a person's details and passes it to the parent whenever a value changes. It
 * can be filled from three sides: typing, values kept from before a reload, and a checkbox that
 * copies a shared number and email address. Those shared details come from the signed-in user or,
 * failing that, from the last check-in.
 */
import { Component, computed, effect, inject, input, output, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { UserAccountService } from '@app/session/data/user-account.service';
import { emailValidator } from '@app/shared/data/validators';
import { ionic } from '@app/shared/ionic';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { TranslatePipe } from '@ngx-translate/core';
import type { PersonValues } from '../data/check-in-record';
import { CheckInService } from '../data/check-in.service';

/**
 * `nonNullable` makes a reset return to '' instead of null, so the values are always strings.
 */
const createTextControl = (...validators: ConstructorParameters<typeof FormControl>[1][]) =>
  new FormControl('', { nonNullable: true, validators: validators as never });

/**
 * First name and number are required. `Validators.minLength` accepts an empty value, so on its own
 * it doesn't make the email address mandatory; it rejects "a@b" for being shorter than five
 * characters.
 */
const createPersonForm = () =>
  new FormGroup({
    firstName: createTextControl(Validators.required, Validators.minLength(2)),
    lastName: createTextControl(),
    number: createTextControl(Validators.required, Validators.minLength(6)),
    email: createTextControl(Validators.minLength(5), emailValidator),
  });
export type PersonForm = ReturnType<typeof createPersonForm>;

/** A form for a person's name and contact details. */
@Component({
  selector: 'app-person-form',
  imports: [ionic, ReactiveFormsModule, TranslatePipe],
  template: `
    <form [formGroup]="theForm">
      <ion-input
        formControlName="firstName"
        labelPlacement="stacked"
        autocomplete="given-name"
        autocapitalize="words"
        enterkeyhint="next"
        [label]="'kestro.firstName' | translate"
        [errorText]="'kestro.firstNameNeeded' | translate"
      />
      <ion-input
        formControlName="lastName"
        labelPlacement="stacked"
        autocomplete="family-name"
        autocapitalize="words"
        enterkeyhint="next"
        [label]="'kestro.lastName' | translate"
      />
      @if (masterNumber(); as master) {
        <ion-list>
          <ion-item>
            <ion-checkbox #same justify="space-between" (ionChange)="useSameDetails(same)">{{
              'kestro.useContactDetails.' + master.type | translate
            }}</ion-checkbox>
          </ion-item>
        </ion-list>
      }
      <ion-input
        formControlName="number"
        labelPlacement="stacked"
        type="tel"
        inputmode="tel"
        autocomplete="tel"
        enterkeyhint="next"
        [label]="'kestro.mobile' | translate"
        [errorText]="'kestro.numberNeeded' | translate"
      />
      <ion-input
        formControlName="email"
        labelPlacement="stacked"
        type="email"
        inputmode="email"
        autocomplete="email"
        enterkeyhint="done"
        [label]="'kestro.email' | translate"
        [errorText]="'kestro.emailWrong' | translate"
      />
    </form>
  `,
  styles: `
    form {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
  `,
})
export class PersonFormComponent {
  private readonly checkIns = inject(CheckInService);
  private readonly user = toSignal(inject(UserAccountService).currentUser);

  /** What was typed before the page was loaded again. */
  readonly typed = input<PersonValues>();
  /**
   * Whether the person came with somebody who has already checked in. If not, they must not see the previous person's
   * number.
   */
  readonly isCompanion = input(true);
  readonly formChange = output<PersonForm>();

  readonly theForm = createPersonForm();
  /** The number and email address that this person can share with somebody else. */
  readonly masterNumber = computed(() => {
    // Returning undefined also hides the checkbox, so somebody who came alone isn't offered the
    // details of the person before them.
    if (!this.isCompanion()) return undefined;

    const user = this.user();
    const [firstMobile] = user?.mobiles ?? [];
    // A signed-in user without a mobile number is passed over, and the last check-in is tried
    // instead.
    if (user?.userAccountId && firstMobile) {
      return { type: 'you', number: firstMobile.number, email: user.email } as const;
    }

    const lastCheckIn = this.checkIns.getMasterRecord();
    if (!lastCheckIn?.contact) return undefined;

    const { number, email } = lastCheckIn.contact;
    // The type completes the translation key of the checkbox, so each value needs its own text.
    // "you" also applies to the last check-in if that person checked in for themselves.
    return { type: lastCheckIn.who === 'myself' ? 'you' : 'other', number, email } as const;
  });

  constructor() {
    // Emits the form itself, not a copy, so the parent can read both values and validity. Nothing
    // is emitted until the first change. `takeUntilDestroyed` without an argument needs the
    // injection context, which is why this is in the constructor.
    this.theForm.valueChanges.pipe(takeUntilDestroyed()).subscribe(() => this.formChange.emit(this.theForm));
    effect(() => {
      const typed = this.typed();
      if (typed) {
        // Patching emits `formChange` at once, and the parent's handler may read signals.
        // `untracked` keeps those from becoming dependencies of this effect, which would then
        // overwrite newer typing with the old values.
        untracked(() => this.theForm.patchValue(typed));
      }
    });
  }

  /** Fills in the shared number and email address, or removes them. */
  useSameDetails({ checked: isChecked }: Pick<IonCheckbox, 'checked'>): void {
    const sharedDetails = isChecked ? this.masterNumber() : undefined;
    // Clearing the checkbox leaves no shared details, so both fields become '', even if the person
    // had edited them since. A missing email address becomes '' too. The names aren't part of the
    // patch and stay as typed.
    const { number = '', email = '' } = sharedDetails ?? {};
    this.theForm.patchValue({ number, email });
  }
}
