import { Component } from '@angular/core';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { QuestionFieldsComponent } from '../components/question-fields.component';
import { QuestionEditing } from '../data/question-editing';

/** One question that the club asks, with a look at it as members get it. */
@Component({
  selector: 'app-reg-question-editor',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    QuestionFieldsComponent,
    RegQuestionComponent,
    TranslatePipe,
  ],
  templateUrl: './reg-question-editor.page.html',
  styleUrl: './reg-question-editor.page.css',
})
export class RegQuestionEditor extends QuestionEditing {}
