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
    @for (one of shapes; track one.shape) {
      <button
        type="button"
        [class]="shape() === one.shape ? 'selected' : 'notSelected'"
        [attr.aria-pressed]="shape() === one.shape"
        [attr.aria-label]="'regForms.shapes.' + one.shape | translate"
        (click)="shape.set(one.shape)"
      >
        <ion-icon [name]="one.icon" />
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
  protected readonly shapes = [
    { shape: 'mobile', icon: 'phone-portrait-outline' },
    { shape: 'tablet', icon: 'tablet-landscape-outline' },
    { shape: 'desktop', icon: 'desktop-outline' },
  ] as const;
}
