import { Component, inject, input, signal } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonNav } from '@ionic/angular/ion-nav';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack } from 'ionicons/icons';
import { type PersonForm, PersonFormComponent } from '../components/person-form.component';
import { CheckInStackService } from '../data/check-in-stack.service';

/** Somebody whom a member brings along and the club doesn't know. */
@Component({
  selector: 'app-add-person',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    PersonFormComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="back()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title
          ><h1>{{ 'kestro.addAPerson' | translate }}</h1></ion-title
        >
      </ion-toolbar>
    </ion-header>
    <ion-content><app-person-form (formChange)="formChange($event)" /></ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!theForm()?.isValid" (click)="continue()">{{
          'kestro.addPerson' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AddPersonPage {
  private readonly stack = inject(IonNav);
  private readonly steps = inject(CheckInStackService);

  readonly done = input.required<(form: PersonForm) => unknown>();

  protected readonly theForm = signal<{ form: PersonForm; isValid: boolean } | undefined>(undefined);

  constructor() {
    addIcons({ chevronBack });
  }

  protected async back(): Promise<void> {
    await this.steps.back(this.stack);
  }

  protected formChange(form: PersonForm): void {
    this.theForm.set({ form, isValid: form.valid });
  }

  protected async continue(): Promise<void> {
    const { form, isValid } = this.theForm() ?? {};
    if (!form || !isValid) return;
    await this.stack.pop();
    this.done()(form);
  }
}
