/*
 * Offers colours as buttons in up to three groups: those passed in by the opener, those of the
 * club's branding, and a fixed table of shirt colours. `groups` is recalculated when an input
 * changes, and the template leaves out groups without colours. A click closes the page with the
 * colour exactly as its button shows it.
 */
import { Component, computed, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { toHexColour } from '@common/colours';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** Typical colours of shirts. Each row has one colour, from dark to light. */
const SHIRT_COLOURS = [
  ['#0b0c0f', '#3b4048', '#7a828c', '#b9bfc6', '#ffffff'],
  ['#4a0d1f', '#7b1e3e', '#b1002e', '#d9263b', '#f28b96'],
  ['#7a2d06', '#c04a0b', '#f26a21', '#f79a4b', '#ffd1a3'],
  ['#6b4e00', '#a67c00', '#f4b400', '#ffce00', '#ffe27a'],
  ['#0d3a1f', '#14703a', '#2f9e57', '#7bbf4a', '#cfe8a9'],
  ['#04343a', '#0a6b70', '#1aa0a6', '#69c3c9', '#c4ecee'],
  ['#0b234e', '#2a4fb0', '#0077cc', '#4aa3e0', '#8fcbec'],
  ['#2c1450', '#5b2a86', '#8e4ec6', '#b98be0', '#e3d0f5'],
];

/** Shows many colours. Closes with the selected colour. */
@Component({
  selector: 'app-colour-palette',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'branding.palette' | translate" />
    <ion-content>
      @for (group of groups(); track $index) {
        @if (group.colours.length) {
          <section>
            <div class="head">
              <h2>{{ group.label | translate }}</h2>
            </div>
            <div class="colours">
              @for (colour of group.colours; track $index) {
                <button
                  type="button"
                  [attr.aria-label]="colour"
                  [style.background]="colour"
                  (click)="close(colour)"
                ></button>
              }
            </div>
          </section>
        }
      }
    </ion-content>
  `,
  styles: `
    .colours {
      display: grid;
      grid-template-columns: repeat(5, 1fr);
      gap: var(--space-2);
    }
    button {
      block-size: 52px;
      border-radius: var(--radius-control);
      box-shadow: inset 0 0 0 1.5px rgb(0 0 0 / 0.15);
    }
  `,
})
export class ColourPalettePage extends ModalScreen<string> {
  readonly currentClub = input.required<ClubRecord>();
  /**
   * Optional. Without it, the first group is empty and its heading doesn't appear.
   */
  readonly moreColors = input<string[]>([]);

  protected readonly groups = computed(() => {
    const { bgColor, textColor, highlight } = this.currentClub().branding;
    // Branding colours may be unset. They are removed here, because `withoutDuplicates` accepts
    // only strings.
    const clubColours = [bgColor, textColor, highlight].filter((colour) => colour !== undefined);
    return [
      { label: 'branding.fromSite', colours: withoutDuplicates(this.moreColors()) },
      { label: 'branding.fromClub', colours: withoutDuplicates(clubColours) },
      { label: 'branding.all', colours: SHIRT_COLOURS.flat() },
    ];
  });
}

/**
 * Converts the colours before comparing them, because a `Set` treats two spellings of one colour
 * as different. The first occurrence keeps its place: "#0077cc", "#ffffff", "#0077cc" gives two
 * buttons, with the blue one first.
 */
const withoutDuplicates = (colours: string[]) => [...new Set(colours.map(toHexColour))];
