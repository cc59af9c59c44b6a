/*
 * Lists the chosen people and turns each edit, removal or move into a new array, which it emits
 * through `changed`. It keeps no copy of the list: the rows show a change once the parent passes
 * the new array back through `people`. Text fields and the captain's checkbox both end in
 * `changePerson`, while dragging and the arrow keys share `movePerson`. People are addressed by
 * their index, so an index is valid only for the list that is shown now.
 */
import { type CdkDragDrop, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import { Component, input, output, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { fullNameOf } from '../data/teamsheet-names';
import { SortedRowComponent } from './sorted-row.component';

/**
 * These names serve as keys of a person: the template reads `person[field.name]`, and
 * `changeField` writes under the same key.
 */
type EditableField = 'firstName' | 'lastName' | 'shirtNumber' | 'position';

/** The chosen players in their order. Their names and numbers can be edited in the list. */
@Component({
  selector: 'app-selected-team',
  imports: [ionic, CdkDropList, SortedRowComponent, TranslatePipe],
  template: `
    <div class="head">
      <h2>{{ 'Vimbly.builder.components.headings.teamsheet-players' | translate }}</h2>
      @if (people().length) {
        <ion-button fill="clear" size="small" (click)="isEditing.set(!isEditing())">
          {{ (isEditing() ? 'Vimbly.builder.components.done' : 'Vimbly.first.edit') | translate }}
        </ion-button>
      }
    </div>
    <div class="card list" cdkDropList (cdkDropListDropped)="movePerson($event)">
      @for (person of people(); track $index) {
        <app-sorted-row
          [removable]="nameOf(person)"
          (remove)="removePerson($index)"
          (moved)="movePerson({ previousIndex: $index, currentIndex: $index + $event })"
        >
          @if (isEditing()) {
            <div class="fields">
              @for (field of fields; track field.name) {
                <input
                  [class.short]="field.isShort"
                  [attr.aria-label]="field.label | translate: { name: nameOf(person) }"
                  [placeholder]="field.hint | translate"
                  [value]="person[field.name] ?? ''"
                  (change)="changeField($index, field.name, $any($event.target).value)"
                />
              }
              <label>
                <input
                  type="checkbox"
                  [attr.aria-label]="
                    'Vimbly.builder.components.organise.captainIs' | translate: { name: nameOf(person) }
                  "
                  [checked]="!!person.isCaptain"
                  (change)="changePerson($index, { isCaptain: $any($event.target).checked })"
                />
                {{ 'Vimbly.builder.components.organise.captain' | translate }}
              </label>
            </div>
          } @else {
            <span class="clip">
              {{ $index + 1 }}. {{ person.position }} {{ person.shirtNumber }} {{ nameOf(person) }}
              @if (person.isCaptain) {
                ({{ 'captAbrev' | translate }})
              }
            </span>
          }
        </app-sorted-row>
      } @empty {
        <p class="none soft">{{ 'Vimbly.builder.components.teamsheet.nobody' | translate }}</p>
      }
    </div>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
    }
    .fields {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-1);
      padding-block: var(--space-2);
    }
    .fields > input {
      flex: 1 1 140px;
      min-inline-size: 0;
      min-block-size: var(--touch);
      padding-inline: var(--space-2);
      border: 0;
      border-radius: 9px;
      background: var(--page);
      font: var(--text-small);
    }
    .fields > .short {
      flex: 0 0 60px;
    }
    label {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: var(--touch);
      padding-inline: var(--space-2);
      font: var(--text-small);
    }
    label input {
      inline-size: 24px;
      block-size: 24px;
      accent-color: var(--first-text);
    }
    .none {
      padding: var(--space-4);
      text-align: center;
    }
  `,
})
export class SelectedTeamComponent {
  /**
   * Belongs to the parent. The methods below copy it instead of changing it in place.
   */
  readonly people = input.required<readonly VimblyTeamsheetPerson[]>();
  /**
   * Carries the complete list, also when just one person has changed.
   */
  readonly changed = output<VimblyTeamsheetPerson[]>();

  protected readonly isEditing = signal(false);
  protected readonly nameOf = fullNameOf;
  /**
   * The inputs of the edit mode, in the order in which they appear. `label` is translated with the
   * person's name, to tell the rows apart for screen readers; `hint` is the placeholder, and
   * `isShort` gives the input a narrow fixed width.
   */
  protected readonly fields: readonly {
    name: EditableField;
    label: string;
    hint: string;
    isShort?: boolean;
  }[] = [
    { name: 'firstName', label: 'Vimbly.first.firstNameOf', hint: 'Vimbly.first.firstName' },
    { name: 'lastName', label: 'Vimbly.first.lastNameOf', hint: 'Vimbly.first.lastName' },
    {
      name: 'shirtNumber',
      isShort: true,
      label: 'Vimbly.builder.components.organise.numberOf',
      hint: 'Vimbly.builder.components.organise.number',
    },
    {
      name: 'position',
      isShort: true,
      label: 'Vimbly.builder.components.organise.positionOf',
      hint: 'Vimbly.builder.components.organise.positionAbrev',
    },
  ];

  /**
   * Runs on the input's `change` event, so an edit is emitted when it is committed and not at each
   * keystroke. The text is passed on as typed, also for the shirt number.
   */
  protected changeField(index: number, field: EditableField, text: string): void {
    // The brackets use the value of `field` as the key: for index 1, `lastName` and `Berg`, this
    // passes on `{ lastName: 'Berg' }`.
    this.changePerson(index, { [field]: text });
  }

  /**
   * Merges the changed fields into one person; the other entries stay the same objects. Ticking
   * one person as captain therefore leaves the ticks of the others alone.
   */
  protected changePerson(index: number, changedFields: Partial<VimblyTeamsheetPerson>): void {
    const people = this.people().map((person, personIndex) => {
      if (personIndex !== index) return person;
      // Clear the full name, so that it is built from the changed parts again.
      return { ...person, fullName: undefined, ...changedFields };
    });
    this.changed.emit(people);
  }

  protected removePerson(index: number): void {
    // Filters by position and not by name, so of two equal entries only the chosen one goes:
    // removing index 1 from A, B, B leaves A, B.
    this.changed.emit(this.people().filter((_person, personIndex) => personIndex !== index));
  }

  /**
   * Asks for no more than the two indexes, so that it accepts a drop event as well as the plain
   * object built for an arrow key.
   */
  protected movePerson({
    previousIndex,
    currentIndex,
  }: Pick<CdkDragDrop<unknown>, 'previousIndex' | 'currentIndex'>): void {
    // Arrow keys can point past the ends: up on the first row gives -1, and down on the last of
    // three rows gives 3. Without this check, `moveItemInArray` would clamp the index and an
    // unchanged list would be emitted.
    if (currentIndex < 0 || currentIndex >= this.people().length) return;
    // `moveItemInArray` changes the array it is given, so it gets a copy and not the parent's
    // list.
    const people = [...this.people()];
    // Shifts the people in between and doesn't swap two of them: moving index 0 to 2 turns A, B, C
    // into B, C, A.
    moveItemInArray(people, previousIndex, currentIndex);
    this.changed.emit(people);
  }
}
