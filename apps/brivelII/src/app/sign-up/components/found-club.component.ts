/*
 * Draws one club as a button that fills the row, with its crest, its title and an arrow in a
 * circle of the club's background colour. A click emits an event without a value, so the parent
 * has to know which club it passed to this row. The row is always 72px high, and a long title is
 * cut after two lines.
 */
import { Component, computed, input, output } from '@angular/core';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { readableTextColour } from '@common/colours';
import type { FoundClub } from '@common/wire/sign-up';

/** A club in the results of a search. */
@Component({
  selector: 'app-found-club',
  imports: [ionic, ClubCrestComponent],
  template: `
    <button type="button" (click)="chosen.emit()">
      <app-club-crest [club]="club()" />
      <b>{{ club().title }}</b>
      <span class="go club" [style.--club-first]="club().branding.bgColor" [style.--on-first]="iconColour()">
        <ion-icon name="chevron-forward" size="small" />
      </span>
    </button>
  `,
  styles: `
    :host {
      display: block;
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      inline-size: 100%;
      block-size: 72px;
      padding-inline: var(--space-4);
      text-align: start;
    }
    b {
      flex: 1;
      display: -webkit-box;
      overflow: hidden;
      font: var(--text-name);
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 2;
    }
    .go {
      display: grid;
      place-items: center;
      inline-size: 32px;
      block-size: 32px;
      border-radius: 50%;
      background: var(--club-first);
      color: var(--on-first);
      box-shadow: inset 0 0 0 1.5px var(--first-edge);
    }
  `,
})
export class FoundClubComponent {
  readonly club = input.required<FoundClub>();
  readonly chosen = output<void>();
  /**
   * The arrow lies on the club's own background colour, so both colours are needed to choose one
   * for it. It's computed again when the row gets another club.
   */
  protected readonly iconColour = computed(() => {
    const { textColor, bgColor } = this.club().branding;
    return readableTextColour(textColor, bgColor);
  });
}
