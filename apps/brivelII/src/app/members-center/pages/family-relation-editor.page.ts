import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { fullName, isDeletedMember, relativeIds } from '@common/members';
import type { Contact, UserRelation } from '@common/wire/contacts';
import type { Request } from '@common/wire/wire';
import { TranslatePipe } from '@ngx-translate/core';

const sides = ['guardian', 'dependant'] as const;
type Side = (typeof sides)[number];

/** The maximum number of names in the list. If there are more, the person has to type more of the name. */
const MAX_RESULTS = 20;

const MIN_SEARCH_LENGTH = 3;

/** Chooses a guardian, a dependant and their relationship. */
@Component({
  selector: 'app-family-relation-editor',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head [title]="title() | translate" />
    <ion-content>
      @for (side of sides; track side) {
        <section>
          <h2>{{ 'familyLinks.' + side | translate }}</h2>
          <ion-list>
            @if (people()[side]; as person) {
              <ion-item>
                <app-user-image slot="start" [contact]="person" />
                <ion-label class="clip">{{ person.firstName }} {{ person.lastName }}</ion-label>
                @if (selectedPeople()[side]) {
                  <ion-button
                    slot="end"
                    fill="clear"
                    [attr.aria-label]="'familyLinks.clear' | translate: { name: person.firstName }"
                    (click)="clear(side)"
                  >
                    <ion-icon slot="icon-only" name="close-circle-outline" />
                  </ion-button>
                }
              </ion-item>
            } @else {
              <ion-item>
                <ion-input
                  labelPlacement="stacked"
                  [label]="'familyLinks.name' | translate"
                  [value]="searchTexts()[side]"
                  (ionInput)="typingName($event.detail.value ?? '', side)"
                />
              </ion-item>
              @for (member of searchResults()[side]; track member.userAccountId) {
                <ion-item
                  button
                  [detail]="false"
                  [disabled]="linkedIds().has(member.userAccountId)"
                  (click)="contactSelected(member, side)"
                >
                  <app-user-image slot="start" size="small" [contact]="member" />
                  <ion-label class="clip">
                    {{ member.firstName }} {{ member.lastName }}
                    @if (linkedIds().has(member.userAccountId)) {
                      <p>{{ 'familyLinks.linked' | translate }}</p>
                    }
                  </ion-label>
                </ion-item>
              } @empty {
                @if (searchTexts()[side].trim().length > 2) {
                  <ion-item>
                    <ion-label class="soft">{{ 'familyLinks.nobody' | translate }}</ion-label>
                  </ion-item>
                }
              }
            }
          </ion-list>
        </section>
      }
      <section>
        <h2>{{ 'familyLinks.relation' | translate }}</h2>
        <ion-list>
          <ion-item>
            <ion-input
              labelPlacement="stacked"
              [label]="
                firstNames()
                  ? ('familyLinks.is' | translate: firstNames())
                  : ('familyLinks.relationLabel' | translate)
              "
              [placeholder]="'familyLinks.example' | translate"
              [value]="relationshipType()"
              (ionInput)="updateRelationName($event.detail.value ?? '')"
            />
          </ion-item>
          @if (relationship().userRelationId) {
            <ion-item>
              <ion-toggle [checked]="isGuardian()" (ionChange)="updateIsGuardian($event.detail.checked)">{{
                'familyLinks.isGuardian' | translate
              }}</ion-toggle>
            </ion-item>
          }
        </ion-list>
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="foot">
          <ion-button fill="outline" (click)="close()">{{ 'Cancel' | translate }}</ion-button>
          <ion-button [disabled]="!link()" (click)="save()">{{ 'familyLinks.save' | translate }}</ion-button>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h2 {
      font: var(--text-name);
    }
    .foot {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-3);
    }
  `,
})
export class FamilyRelationEditorComponent extends ModalScreen<Request<'addUserRelation'>> {
  readonly dependant = input<Contact>();
  readonly guardian = input<Contact>();
  readonly relationship = input.required<Partial<UserRelation>>();
  readonly members = input.required<Contact[]>();

  protected readonly sides = sides;
  protected readonly searchTexts = signal<Record<Side, string>>({ guardian: '', dependant: '' });
  protected readonly selectedPeople = signal<Partial<Record<Side, Contact>>>({});
  protected readonly relationshipType = linkedSignal(() => this.relationship().relationshipType ?? '');
  protected readonly isGuardian = linkedSignal(() => this.relationship().guardian ?? true);
  private readonly hasChanged = signal(false);

  protected readonly title = computed(() => {
    const isExistingLink = !!this.guardian() && !!this.dependant();
    return isExistingLink ? 'familyLinks.editTitle' : 'familyLinks.newTitle';
  });
  protected readonly people = computed<Partial<Record<Side, Contact>>>(() => ({
    guardian: this.selectedPeople().guardian ?? this.guardian(),
    dependant: this.selectedPeople().dependant ?? this.dependant(),
  }));
  protected readonly firstNames = computed(() => {
    const { guardian, dependant } = this.people();
    if (!guardian || !dependant) return undefined;
    return { guardian: guardian.firstName, dependant: dependant.firstName };
  });
  protected readonly searchResults = computed<Record<Side, Contact[]>>(() => ({
    guardian: this.findMembers(this.searchTexts().guardian),
    dependant: this.findMembers(this.searchTexts().dependant),
  }));
  /**
   * The ids of people who are already relatives of the selected guardian or dependant. A new link would replace the old
   * one.
   */
  protected readonly linkedIds = computed(() => {
    const { guardian, dependant } = this.people();
    const relativesOf = (person: Contact | undefined) => {
      if (!person) return [];
      const { guardians, dependants, addressBookId } = person;
      return [...relativeIds(guardians, addressBookId), ...relativeIds(dependants, addressBookId)];
    };
    return new Set([...relativesOf(guardian), ...relativesOf(dependant)]);
  });
  /** The changed link. Undefined if it isn't complete yet. */
  protected readonly link = computed(() => {
    const { guardian, dependant } = this.people();
    const relationshipType = this.relationshipType().trim();
    if (!this.hasChanged() || !relationshipType || !guardian || !dependant) return undefined;
    return {
      guardianUserId: guardian.userAccountId,
      dependantUserId: dependant.userAccountId,
      guardian: this.isGuardian(),
      relationshipType,
    };
  });

  protected typingName(text: string, side: Side): void {
    this.searchTexts.update((searchTexts) => ({ ...searchTexts, [side]: text }));
  }

  protected contactSelected(member: Contact, side: Side): void {
    this.selectedPeople.update((people) => ({ ...people, [side]: member }));
    const emptySearch = '';
    this.typingName(emptySearch, side);
    this.hasChanged.set(true);
  }

  /** Removes the selected person, so that another one can be searched. */
  protected clear(side: Side): void {
    this.selectedPeople.update((people) => ({ ...people, [side]: undefined }));
  }

  protected updateRelationName(text: string): void {
    this.relationshipType.set(text);
    this.hasChanged.set(true);
  }

  protected updateIsGuardian(isGuardian: boolean): void {
    this.isGuardian.set(isGuardian);
    this.hasChanged.set(true);
  }

  protected async save(): Promise<void> {
    const link = this.link();
    if (link) {
      await this.close(link);
    }
  }

  private findMembers(text: string): Contact[] {
    const searchText = normaliseForSearch(text.trim());
    if (searchText.length < MIN_SEARCH_LENGTH) return [];

    const { guardian, dependant } = this.people();
    const matchingMembers = this.members().filter((member) => {
      const { firstName, lastName, userAccountId } = member;
      const isSelected =
        userAccountId === guardian?.userAccountId || userAccountId === dependant?.userAccountId;
      const names = [`${firstName}${lastName}`, fullName({ firstName, lastName })];
      const matchesName = names.some((name) => normaliseForSearch(name).includes(searchText));
      return matchesName && !isSelected && !isDeletedMember(member);
    });
    return matchingMembers.slice(0, MAX_RESULTS);
  }
}
