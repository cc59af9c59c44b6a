import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

/** A place for what a developer tries out. */
@Component({
  selector: 'app-teams',
  imports: [IonContent, IonHeader, IonTitle, IonToolbar],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title><h1>teams</h1></ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content />
  `,
})
export class TeamsPage {}
