import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains the walk-on camera. Returns "walkOn" if the user wants to use it. */
@Component({
  selector: 'app-explain-vimbly-tools',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'Vimbly.builder.components.headings.tools' | translate" />
    <ion-icon class="camera" name="body-outline" aria-hidden="true" />
    <h2>{{ 'Vimbly.home.walkonCam' | translate }}</h2>
    <p>{{ 'Vimbly.home.explainWalkOn' | translate }}</p>
    <svg viewBox="0 0 320 190" aria-hidden="true">
      <defs>
        <g id="walkOnPlayer">
          <circle cx="0" cy="-58" r="13" />
          <path d="M-32 30v-34c0-22 13-34 32-34s32 12 32 34v34z" />
        </g>
      </defs>
      <rect class="phone" x="22" y="6" width="106" height="178" rx="16" />
      <rect class="sky" x="30" y="14" width="90" height="162" rx="9" />
      <path class="grass" d="M30 120h90v47a9 9 0 0 1-9 9h-72a9 9 0 0 1-9-9z" />
      <use class="filmed" href="#walkOnPlayer" x="75" y="124" />
      <circle class="record" cx="75" cy="164" r="6" />
      <path class="way" d="M146 95h26m-9-9 9 9-9 9" />
      <rect class="poster" x="192" y="6" width="106" height="178" rx="12" />
      <path class="stripe" d="M192 96l106-66v34l-106 66z" />
      <use class="cut" href="#walkOnPlayer" x="245" y="110" />
      <path class="words" d="M212 157h66M222 169h46" />
    </svg>
    <ion-button expand="block" (click)="close('walkOn')">
      {{ 'Vimbly.home.walkonCam' | translate }}
      <ion-icon slot="end" name="arrow-forward" />
    </ion-button>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
      padding: 0 var(--space-4) var(--space-4);
    }
    app-modal-head {
      margin-inline: calc(-1 * var(--space-4));
    }
    .camera {
      justify-self: center;
      padding: var(--space-4);
      border-radius: 50%;
      background: var(--first-tint);
      color: var(--first-text);
      font-size: 64px;
    }
    h2 {
      font: var(--kit-title);
    }
    svg {
      justify-self: center;
      inline-size: min(100%, 320px);
    }
    .phone {
      fill: var(--ink);
    }
    .sky {
      fill: #cfe6f5;
    }
    .grass {
      fill: #7fb069;
    }
    .filmed {
      fill: var(--first);
    }
    .record {
      fill: #e5383b;
      stroke: #fff;
      stroke-width: 2;
    }
    .way,
    .words {
      fill: none;
      stroke: var(--ink-soft);
      stroke-width: 4;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
    .poster {
      fill: var(--first);
    }
    .stripe {
      fill: #fff;
      opacity: 0.18;
    }
    .cut {
      fill: #fff;
    }
    .words {
      stroke: #fff;
    }
  `,
})
export class ExplainVimblyToolsComponent extends ModalScreen<'walkOn'> {}
