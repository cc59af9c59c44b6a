/*
 * Holds the chosen shape in a two-way model: a click sets it, which updates the parent's bound
 * value and, in the same pass, the highlighted button and its `aria-pressed`. There is no separate
 * selection state to keep in step.
 */
import { Component, model } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

export type Shape = 'mobile' | 'tablet' | 'desktop';

/** Buttons to switch a preview between a phone, a tablet and a computer. */
@Component({
  selector: 'app-shape-buttons',
  imports: [ionic, TranslatePipe],
  template: `
    @for (button of shapes; track button.shape) {
      <button
        type="button"
        [class]="shape() === button.shape ? 'selected' : 'notSelected'"
        [attr.aria-pressed]="shape() === button.shape"
        [attr.aria-label]="'regForms.shapes.' + button.shape | translate"
        (click)="shape.set(button.shape)"
      >
        <ion-icon [name]="button.icon" />
      </button>
    }
  `,
  styles: `
    :host {
      display: flex;
      border-radius: var(--radius-control);
      background: var(--card);
      box-shadow: var(--shadow-float);
      overflow: hidden;
    }
    button {
      display: grid;
      place-items: center;
      inline-size: 52px;
      block-size: 48px;
    }
    .selected {
      background: var(--first-tint);
      color: var(--first-text);
    }
  `,
})
export class ShapeButtonsComponent {
  readonly shape = model.required<Shape>();
  /**
   * `as const` keeps each `shape` as a literal such as 'tablet', so that `shape.set` accepts it as
   * a `Shape` instead of a plain string. The value also ends the translation key, as in
   * 'regForms.shapes.tablet', so a new shape needs a text too.
   */
  protected readonly shapes = [
    { shape: 'mobile', icon: 'phone-portrait-outline' },
    { shape: 'tablet', icon: 'tablet-landscape-outline' },
    { shape: 'desktop', icon: 'desktop-outline' },
  ] as const;
}
