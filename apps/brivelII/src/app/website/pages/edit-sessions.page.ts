/*
 * Edits a list of training times in memory and hands it back when the dialog closes, together with
 * a flag that tells whether it was changed. The list and the form of a single session share one
 * dialog: while the form signal has a value, a session is being edited. Opening the form copies a
 * session into it, and submitting writes it back at its position. Storing the result is left to
 * the caller.
 */
import { Component, inject, input, linkedSignal, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel, TrainingTime } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { EntryToolsComponent } from '../components/entry-tools.component';

/**
 * The names also end the translation keys: describeSession looks up "website.sessions.Tuesday" for
 * a Tuesday. Changing a name here requires a matching text.
 */
const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'] as const;

interface SessionForm extends TrainingTime {
  /** The position in the list of sessions. A new session comes at the end. */
  sessionId: number;
  /**
   * Tells whether the end time counts. If it is false, submitBtn leaves out an end time that is
   * still in the form.
   */
  showEndTime: boolean;
}

/** Edits a team's training times for its page on the website. */
@Component({
  selector: 'app-edit-sessions',
  imports: [ionic, ModalHeadComponent, EntryToolsComponent, TranslatePipe],
  templateUrl: './edit-sessions.page.html',
  styles: `
    li {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 64px;
      padding: var(--space-2) 0 var(--space-2) var(--space-4);
    }
    li > span {
      flex: 1;
      min-inline-size: 0;
    }
    .pair {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-3);
    }
  `,
})
export class EditSessionsComponent extends ModalScreen<{
  /**
   * Lets the caller skip saving when the list comes back untouched.
   */
  hasChanges: boolean;
  trainingTimes: TrainingTime[];
}> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /** The team whose training times are edited. */
  readonly data = input.required<ContactLabel>();

  protected readonly weekdays = weekdays;
  /**
   * Missing team page data leads to an empty list. Edits replace this array and don't touch the
   * contact label from the input.
   */
  protected readonly sessions = linkedSignal(() => this.data().sitesData?.teamPage?.trainingTimes ?? []);
  /**
   * Undefined while no single session is being edited.
   */
  protected readonly form = signal<SessionForm | undefined>(undefined);
  /** The session as it was when its form was opened, to notice changes. */
  private formWhenOpened?: SessionForm;
  private hasChanges = false;

  /** The back button first closes the form of a single session. */
  protected override async canLeave(): Promise<boolean> {
    if (!this.form()) return true;
    // The dialog stays open in this case, whether or not the person agreed to discard the form.
    // Leaving it takes another step back.
    await this.leaveForm();
    return false;
  }

  protected async leaveForm(): Promise<void> {
    // changeForm creates a new object for each edit, so comparing identities is enough. Typing a
    // value and restoring it still counts as a change.
    const hasChanged = this.form() !== this.formWhenOpened;
    if (!hasChanged || (await this.alerts.confirmDiscard())) {
      this.form.set(undefined);
    }
  }

  protected override hasUnsaved(): boolean {
    return this.hasChanges;
  }

  protected override resultOnDismiss() {
    // The current list is returned on dismissal too, so sessions that were already submitted or
    // deleted reach the caller.
    return { hasChanges: this.hasChanges, trainingTimes: this.sessions() };
  }

  /** For example "Tuesday 19:00-20:30 | Main pitch" */
  protected describeSession({ dayOfWeek, time, endTime, venue }: TrainingTime): string {
    const parts: string[] = [];
    if (dayOfWeek) {
      parts.push(this.language.text(`website.sessions.${dayOfWeek}`));
    }
    if (time) {
      parts.push(endTime ? `${time}-${endTime}` : `@${time}`);
    }
    if (venue) {
      parts.push(`| ${venue}`);
    }
    return parts.join(' ');
  }

  protected createSession(): void {
    const emptySession = { sessionName: '', dayOfWeek: '', time: '', endTime: '', venue: '' };
    // The length is one past the last index. With three sessions the new one gets id 3, which
    // submitBtn turns into an append.
    const newSessionId = this.sessions().length;
    this.openForm({ ...emptySession, sessionId: newSessionId, showEndTime: false });
  }

  protected editSession(sessionId: number): void {
    // The id is a plain position, so an index outside the list finds nothing and no form opens.
    const session = this.sessions()[sessionId];
    if (session) {
      this.openForm({ ...session, sessionId, showEndTime: !!session.endTime });
    }
  }

  private openForm(form: SessionForm): void {
    // Both fields must get the same object, because leaveForm compares them by identity.
    this.formWhenOpened = form;
    this.form.set(form);
  }

  protected changeForm(changes: Partial<SessionForm>): void {
    this.form.update((form) => (form ? { ...form, ...changes } : undefined));
  }

  /**
   * Taking the fields apart keeps sessionId and showEndTime, which belong only to the form, out of
   * the stored session. The end time is added back only if it is switched on and filled in.
   */
  protected submitBtn({ sessionId, showEndTime, endTime, ...otherFields }: SessionForm): void {
    const session: TrainingTime = { ...otherFields };
    if (showEndTime && endTime) {
      session.endTime = endTime;
    }
    // Replaces the session at its position. For id 1 of three sessions, the parts are the first
    // session, the edited one and the third. For id 3, the first slice holds all three and the
    // last is empty, so the session is appended.
    this.changeSessions((sessions) => [
      ...sessions.slice(0, sessionId),
      session,
      ...sessions.slice(sessionId + 1),
    ]);
    this.form.set(undefined);
  }

  protected deleteSession(sessionId: number): void {
    // Later sessions move up by one, so their ids change with the deletion.
    this.changeSessions((sessions) => sessions.filter((_session, index) => index !== sessionId));
  }

  protected closeWithSessions(): Promise<void> {
    return this.close(this.resultOnDismiss());
  }

  /**
   * Submitting and deleting both go through here, so that the flag for the caller is set along
   * with the list.
   */
  private changeSessions(change: (sessions: TrainingTime[]) => TrainingTime[]): void {
    this.sessions.update(change);
    this.hasChanges = true;
  }
}
