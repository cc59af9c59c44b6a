import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { QuestionFieldsComponent } from '../components/question-fields.component';
import { QuestionEditing } from '../data/question-editing';

/** Edits a question, with a preview of how members see it. */
@Component({
  selector: 'app-reg-question-editor',
  imports: [ionic, ModalHeadComponent, QuestionFieldsComponent, RegQuestionComponent, TranslatePipe],
  templateUrl: './reg-question-editor.page.html',
  styleUrl: './reg-question-editor.page.css',
})
export class RegQuestionEditor extends QuestionEditing {}
