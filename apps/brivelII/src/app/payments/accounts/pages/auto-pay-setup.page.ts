/*
 * Collects the settings for monthly payments: who answers questions, the lowest amount that a
 * member can be asked to accept as a limit, and the sections that take part. The fields start with
 * the values saved in the club and can then be edited, while computed values check them against
 * the current members and sections. Once a handler, a high enough limit and a valid choice of
 * sections are there, the button opens the choice of an account with these settings. Nothing is
 * saved on this page.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { fullName, isDeletedMember, isInCurrentSeason, isLive } from '@common/members';
import { canManagePayments } from '@common/rights';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import type { AutoPaySettings } from '../data/auto-pay-set-up.service';
import { AutoPayAccountChoiceComponent } from './auto-pay-account-choice.page';

/** The lowest monthly limit. Smaller payments wouldn't be worth their fees. */
const MIN_MONTHLY_LIMIT = 30;

/** The first step to set up monthly payments: the officer who answers questions, the limit and the sections. */
@Component({
  selector: 'app-auto-pay-setup',
  imports: [ionic, ModalHeadComponent, MoneyPipe, SelectTextDirective, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head [title]="'autoPay.setUp.title' | translate" />
    <ion-content>
      <p>{{ 'autoPay.setUp.handlerText' | translate }}</p>
      <ion-list>
        @if (selectedHandler(); as handler) {
          <div class="row-and-button">
            <ion-item button [detail]="false" (click)="selectHandler()">
              <app-user-image slot="start" [contact]="handler" />
              <ion-label>
                <p>{{ 'autoPay.setUp.handler' | translate }}</p>
                {{ fullName(handler) }}
              </ion-label>
            </ion-item>
            <ion-button
              fill="clear"
              [attr.aria-label]="'autoPay.setUp.removeHandler' | translate"
              (click)="handlerId.set(0)"
            >
              <ion-icon slot="icon-only" name="close" />
            </ion-button>
          </div>
        } @else {
          <ion-item button detail (click)="selectHandler()">
            <ion-icon slot="start" name="person-outline" aria-hidden="true" />
            <ion-label>
              <p>{{ 'autoPay.setUp.handler' | translate }}</p>
              {{ 'autoPay.setUp.selectHandler' | translate }}
            </ion-label>
          </ion-item>
        }
      </ion-list>
      <section>
        <h2 class="head">{{ 'autoPay.setUp.limit' | translate }}</h2>
        <p>{{ 'autoPay.setUp.limitText' | translate }}</p>
        <ion-input
          appSelectText
          type="number"
          inputmode="decimal"
          labelPlacement="stacked"
          [min]="minMonthlyLimit"
          [label]="'autoPay.edit.limit' | translate: { currency: currentClub().currency.toUpperCase() }"
          [value]="monthlyLimit() || undefined"
          (ionInput)="monthlyLimit.set(toNumber($event.detail.value))"
        />
        @if (monthlyLimit() < minMonthlyLimit) {
          <p class="soft">
            {{
              'autoPay.edit.tooLow'
                | translate: { least: (minMonthlyLimit | money: currentClub().currency : true) }
            }}
          </p>
        }
      </section>
      @if (displayClubSections().length > 1) {
        <section>
          <h2 class="head">{{ 'autoPay.setUp.sections' | translate }}</h2>
          <p>{{ 'autoPay.setUp.sectionsText' | translate }}</p>
          <ion-list>
            <ion-item>
              <ion-toggle [checked]="wholeClub()" (ionChange)="wholeClub.set($event.detail.checked)">{{
                'autoPay.setUp.wholeClub' | translate
              }}</ion-toggle>
            </ion-item>
          </ion-list>
          @if (!wholeClub()) {
            <h3 class="head">{{ 'autoPay.setUp.selectedSections' | translate }}</h3>
            <p>{{ 'autoPay.setUp.selectedSectionsText' | translate }}</p>
            <ion-list>
              @for (section of displayClubSections(); track section.contactLabelId) {
                <ion-item>
                  <ion-checkbox
                    justify="space-between"
                    [checked]="selectedSectionIds().has(section.contactLabelId)"
                    (ionChange)="setSectionSelected(section.contactLabelId, $event.detail.checked)"
                    >{{ section.name }}</ion-checkbox
                  >
                </ion-item>
              }
            </ion-list>
          }
        </section>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!canContinue()" (click)="continue.run()">{{
          'payments.goCardlessService.continue' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AutoPaySetupComponent extends ModalScreen<boolean> {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  /**
   * The navigation stack that contains this page. The next step is pushed on top of it, so the
   * user can come back here with the entries unchanged.
   */
  private readonly stack = inject(IonNav);

  readonly currentClub = input.required<ClubRecord>();

  /**
   * Undefined until the address book emits for the first time, as is `contactLabels` below. The
   * computed values that read them use an empty list until then.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  private readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  protected readonly minMonthlyLimit = MIN_MONTHLY_LIMIT;
  protected readonly fullName = fullName;
  /**
   * The members who can be chosen to answer questions about monthly payments. They must be allowed to manage payments.
   */
  protected readonly possibleHandlers = computed(() =>
    (this.members() ?? []).filter((member) => !isDeletedMember(member) && canManagePayments(member)),
  );
  /**
   * The value 0 means that nobody is chosen, and the remove button in the template sets it. A new
   * `currentClub` replaces the user's choice with the saved one.
   */
  protected readonly handlerId = linkedSignal(() => this.currentClub().autoPayManagerId ?? 0);
  /**
   * Looks only among the people who can be chosen. If the saved handler has been deleted or may no
   * longer manage payments, the result is undefined although `handlerId` still holds the id, and
   * someone else has to be chosen.
   */
  protected readonly selectedHandler = computed(() =>
    this.possibleHandlers().find(({ userAccountId }) => userAccountId === this.handlerId()),
  );
  /**
   * A club without a limit starts at 0. The template then leaves the field empty and shows the
   * hint about the lowest limit.
   */
  protected readonly monthlyLimit = linkedSignal(() => this.currentClub().autoPayLimit ?? 0);
  /**
   * Decides more than the list of checkboxes: with fewer than two of these sections, the template
   * hides the whole choice and `canContinue` doesn't ask for one.
   */
  protected readonly displayClubSections = computed(() =>
    (this.contactLabels() ?? []).filter(
      (label) => isLive(label) && isInCurrentSeason(label) && label.displayAddressBook,
    ),
  );
  /**
   * Starts with the saved ids, or with an empty set if the club has none. It can hold ids of
   * sections that are no longer shown, so use `existingSectionIds` for the settings.
   */
  protected readonly selectedSectionIds = linkedSignal<ReadonlySet<number>>(
    () => new Set(this.currentClub().clientSettings?.autoPaySections),
  );
  /** The selected sections that still exist. */
  private readonly existingSectionIds = computed(() => {
    // With the sections 5 and 9 on display and the selected ids 5 and 8, the result is [5]. Id 8
    // has no checkbox, so the user couldn't deselect it.
    const sectionIds = this.displayClubSections().map(({ contactLabelId }) => contactLabelId);
    return sectionIds.filter((id) => this.selectedSectionIds().has(id));
  });
  /**
   * No selected sections means the whole club. The toggle can override this value, but it is
   * derived again each time `selectedSectionIds` changes.
   */
  protected readonly wholeClub = linkedSignal(() => !this.selectedSectionIds().size);
  protected readonly canContinue = computed(() => {
    // The limit itself is allowed: 30 is valid, 29.99 isn't.
    const isLimitValid = this.monthlyLimit() >= MIN_MONTHLY_LIMIT;
    const canChooseSections = this.displayClubSections().length > 1;
    // The last condition is for clubs with one section or none. They don't see the toggle or the
    // checkboxes, so without it an outdated saved section could block the button for good.
    const hasSections = this.wholeClub() || this.existingSectionIds().length > 0 || !canChooseSections;
    return !!this.selectedHandler() && isLimitValid && hasSections;
  });

  protected readonly continue = new Task(async () => {
    // The button is disabled unless `canContinue` is true, so `handlerId` belongs to a person who
    // can be chosen here. An empty list of sections stands for the whole club, even if some
    // sections are still ticked behind the toggle.
    const settings: AutoPaySettings = {
      autoPayManagerId: this.handlerId(),
      autoPayLimit: this.monthlyLimit(),
      autoPaySections: this.wholeClub() ? [] : this.existingSectionIds(),
    };
    await this.stack.push(AutoPayAccountChoiceComponent, { currentClub: this.currentClub(), settings });
  });

  protected async selectHandler(): Promise<void> {
    const inputs = {
      members: this.possibleHandlers(),
      title: this.language.text('autoPay.setUp.selectHandler'),
    };
    const member = await this.modals.open(selectContact, inputs);
    // Without a result, or with `none`, the present handler stays. Only the remove button clears
    // it.
    if (member && member !== 'none') {
      this.handlerId.set(member.userAccountId);
    }
  }

  protected toNumber(value: unknown): number {
    // Empty or invalid text becomes 0, while '45.5' becomes 45.5. If NaN got through, the
    // comparison with the lowest limit would be false in the template, and the hint would be
    // missing although the button is disabled.
    return Number(value) || 0;
  }

  protected setSectionSelected(sectionId: number, isSelected: boolean): void {
    // The copy gives the signal a new reference. A change to the existing set wouldn't update the
    // values that depend on it.
    const sectionIds = new Set(this.selectedSectionIds());
    if (isSelected) {
      sectionIds.add(sectionId);
    } else {
      sectionIds.delete(sectionId);
    }
    // A change of the selected sections resets `wholeClub`, so its value is set again.
    const isWholeClub = this.wholeClub();
    // Without the two steps around this line, deselecting the last section would leave an empty
    // set, turn `wholeClub` on and hide the checkboxes while the user is still choosing.
    this.selectedSectionIds.set(sectionIds);
    this.wholeClub.set(isWholeClub);
  }
}
