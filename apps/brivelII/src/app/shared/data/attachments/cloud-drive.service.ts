import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { waitForProviderReply } from '@app/platform/data/provider-sign-in.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { WindowMessagesService } from '@app/platform/data/window-messages.service';
import { Environment } from '@common/environment';
import type { DriveFile } from '@common/wire/cloud-drive';
import { firstValueFrom, map, type Observable } from 'rxjs';

/** Loads files from a person's cloud drive. The requests go through a separate server, the companion. */
@Injectable({ providedIn: 'root' })
export class CloudDriveService {
  private readonly http = inject(HttpClient);
  private readonly language = inject(LanguageService);
  private readonly messages = inject(WindowMessagesService);

  /** The access token. It is never stored, so people have to sign in again after a restart. */
  private token = '';

  get isSignedIn(): boolean {
    return !!this.token;
  }

  /**
   * Opens a window to sign in to the cloud drive. Returns false if the person cancels. Call it directly in a click
   * handler, because browsers block the window otherwise.
   */
  async signIn(): Promise<boolean> {
    const state = crypto.randomUUID();
    const popup = open(`${Environment.cloudDrive}?state=${state}`, 'drive', 'popup,width=480,height=680');
    // On a phone, the sign-in page returns through a link to the app, which sends a message to its own window.
    const linked = firstValueFrom(
      this.messages
        .objectsFrom<{ token?: string }>(location.origin, () => window)
        .pipe(map(({ token = '' }) => new URLSearchParams({ token, state }))),
    );
    const answer = await Promise.race([linked, ...(popup ? [waitForProviderReply(popup)] : [])]).catch(
      () => undefined,
    );
    if (answer?.get('state') === state) {
      this.token = answer.get('token') ?? '';
    }
    return this.isSignedIn;
  }

  async list(): Promise<DriveFile[]> {
    const asked = this.http.post<{ files: DriveFile[] } | string>(`${Environment.cloudDrive}/list`, {
      token: this.token,
    });
    const answer = await this.answered(asked);
    if (typeof answer === 'string') throw this.refusal();
    return answer.files;
  }

  async fetch({ id, name, type }: DriveFile): Promise<File> {
    const asked = this.http.post(
      `${Environment.cloudDrive}/file`,
      { token: this.token, id },
      { responseType: 'blob' },
    );
    const content = await this.answered(asked);
    if (content.type && !content.type.startsWith(type)) throw this.refusal();
    return new File([content], name, { type });
  }

  private async answered<T>(asked: Observable<T>): Promise<T> {
    return firstValueFrom(asked).catch((error: unknown) => {
      const isRefused = error instanceof HttpErrorResponse && error.status >= 400 && error.status < 500;
      throw isRefused ? this.refusal() : this.failure();
    });
  }

  /** Signs the person out after a refused request, because their access may have ended. */
  private refusal(): UserFacingError {
    this.token = '';
    return this.failure('refused');
  }

  private failure(why: 'failed' | 'refused' = 'failed'): UserFacingError {
    return new UserFacingError(this.language.text(`cloudDrive.${why}`));
  }
}
