/*
 * Lays out a step as a header, scrolling content and an optional footer. What the parent puts
 * inside is sorted by selector: elements with the end attribute go into the header, an ion-footer
 * goes below the content, and the rest goes between the crest and the help button. The footer has
 * its own slot because it would scroll away inside ion-content. The host has no box of its own, so
 * the three parts take part directly in the layout of the page around it.
 */
import { Component, inject, input, output } from '@angular/core';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { needHelp } from '@app/sign-up/sign-up.screens';
import type { OpenClub } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { WearsClubDirective } from './wears-club.directive';

/** The header and layout that all steps of a family's registration have in common. */
@Component({
  selector: 'app-step-frame',
  imports: [ionic, ClubCrestComponent, TranslatePipe, WearsClubDirective],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button [attr.aria-label]="'Back' | translate" (click)="back.emit()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title
          ><h1 class="clip">{{ heading() }}</h1></ion-title
        >
        <ion-buttons slot="end"><ng-content select="[end]" /></ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <app-club-crest [club]="club()" [appWearsClub]="club()" />
      <ng-content />
      <ion-button class="help" fill="clear" (click)="needHelp()">
        <ion-icon slot="start" name="help-circle-outline" />{{ 'createClub.needHelp' | translate }}
      </ion-button>
    </ion-content>
    <ng-content select="ion-footer" />
  `,
  styles: `
    :host {
      display: contents;
    }
    app-club-crest {
      inline-size: 52px;
      block-size: 60px;
    }
    .help {
      align-self: center;
    }
  `,
})
export class StepFrameComponent {
  private readonly modals = inject(ModalService);

  /**
   * Used twice: for the crest, and for the directive on it that colours the whole page.
   */
  readonly club = input.required<OpenClub>();
  readonly heading = input.required<string>();
  /** Tells the support on which page the person has asked for help. */
  readonly fromPage = input('club register welcome');
  /**
   * The frame doesn't navigate by itself, so each step has to handle this or pass it on.
   */
  readonly back = output();

  protected async needHelp(): Promise<void> {
    // Without "this", needHelp is the imported screen and not this method. The page name is read
    // at the click, so it is the current one.
    await this.modals.open(needHelp, { fromPage: this.fromPage() });
  }
}
