import { HttpClient, HttpErrorResponse, HttpEventType } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { UPLOAD_CHUNK_BYTES, uploadProblem, type UploadProblem, uploadProblemKey } from '@common/uploads';
import { BehaviorSubject, firstValueFrom, last, type Observable, Subject, takeUntil, tap } from 'rxjs';
import { LanguageService } from './language.service';
import { UserFacingError } from './user-facing-error';

/** How many files are uploaded at the same time. */
const MAX_PARALLEL_UPLOADS = 4;
/** The delays in milliseconds before a failed part is sent again. */
const RETRY_DELAYS_MS = [1000, 3000, 8000];
/** The timeout for one part in milliseconds. It is long enough for a slow mobile connection. */
const PART_TIMEOUT_MS = 300_000;

export type UploadFailure = UploadProblem | 'interrupted' | 'refused' | 'ended' | 'cancelled';

/** An upload that failed. Its message can be shown to the person. */
export class UploadError extends UserFacingError {
  constructor(
    readonly reason: UploadFailure,
    message: string,
  ) {
    super(message);
  }
}

/** Whether the upload failed because the person cancelled it. */
export const isUploadCancelled = (error: unknown): boolean =>
  error instanceof UploadError && error.reason === 'cancelled';

/** An upload that is running or waiting. */
export interface BackgroundUpload {
  /** The share that has been uploaded, from 0 to 1. */
  readonly progress: Observable<number>;
  /** Resolves when the file has been uploaded. Rejects with an `UploadError` if that fails. */
  readonly done: Promise<void>;
  cancel(): void;
}

/**
 * Uploads files in the background. A file is read and sent in parts, so a large one doesn't fill the memory, and an
 * interrupted upload continues where it stopped.
 */
@Injectable({ providedIn: 'root' })
export class BackgroundUploader {
  private readonly http = inject(HttpClient);
  private readonly language = inject(LanguageService);
  private readonly startQueue: (() => void)[] = [];
  private runningCount = 0;

  /** Uploads a file to the address that the server created for it. `poster` is the preview image of a video. */
  send(file: Blob, uploadUrl: string, { poster }: { poster?: Blob } = {}): BackgroundUpload {
    const progress = new BehaviorSubject(0);
    const cancelled = new Subject<void>();
    const work = async () => {
      const fault = uploadProblem(file.type, file.size, true);
      if (fault) throw this.errorForProblem(fault, file);
      await this.waitForTurn(cancelled);
      try {
        await this.sendParts(file, uploadUrl, poster, progress, cancelled);
      } finally {
        this.runningCount--;
        this.startQueue.shift()?.();
      }
    };
    const done = work();
    done.then(
      () => progress.complete(),
      () => progress.complete(),
    );
    return { progress, done, cancel: () => cancelled.next() };
  }

  /** The error for a file that can't be uploaded because of its type or size. */
  errorForProblem(problem: UploadProblem, { type }: Blob): UploadError {
    return new UploadError(problem, this.language.text(uploadProblemKey(problem, type)));
  }

  errorForReason(reason: UploadFailure): UploadError {
    return new UploadError(reason, this.language.text(`upload.${reason}`));
  }

  private async waitForTurn(cancelled: Observable<void>): Promise<void> {
    if (this.runningCount >= MAX_PARALLEL_UPLOADS) {
      await new Promise<void>((start, stop) => {
        const leave = cancelled.subscribe(() => {
          this.startQueue.splice(this.startQueue.indexOf(next), 1);
          stop(this.errorForReason('cancelled'));
        });
        const next = () => {
          leave.unsubscribe();
          start();
        };
        this.startQueue.push(next);
      });
    }
    this.runningCount++;
  }

  private async sendParts(
    file: Blob,
    address: string,
    poster: Blob | undefined,
    progress: BehaviorSubject<number>,
    cancelled: Observable<void>,
  ): Promise<void> {
    const url = new URL(address, Environment.mediaStorage).href;
    const ask = <T>(method: string, path = '', body?: Blob, sent?: (bytes: number) => void) =>
      this.sendRequest<T>(method, url + path, body, sent, cancelled);
    const { parts } = (await ask<{ parts: number[] }>('GET')) ?? { parts: [] };
    const there = new Set(parts);
    if (poster) {
      await ask('PUT', '/poster', poster);
    }
    for (let part = 0; part * UPLOAD_CHUNK_BYTES < file.size; part++) {
      const start = part * UPLOAD_CHUNK_BYTES;
      const slice = file.slice(start, start + UPLOAD_CHUNK_BYTES);
      const show = (bytes: number) => progress.next(Math.min(1, (start + bytes) / file.size));
      if (!there.has(part)) {
        await ask('PUT', `/${part}`, slice, show);
      }
      show(slice.size);
    }
    await ask('POST');
  }

  private async sendRequest<T>(
    method: string,
    url: string,
    body: Blob | undefined,
    sent: ((bytes: number) => void) | undefined,
    cancelled: Observable<void>,
  ): Promise<T | undefined> {
    const headers = { timeout: String(PART_TIMEOUT_MS) };
    for (let attempt = 0; ; attempt++) {
      const request = this.http.request(method, url, {
        body,
        headers,
        observe: 'events',
        reportProgress: true,
        responseType: method === 'GET' ? 'json' : ('text' as 'json'),
      });
      try {
        const answer = await firstValueFrom(
          request.pipe(
            tap((event) => event.type === HttpEventType.UploadProgress && sent?.(event.loaded)),
            last(),
            takeUntil(cancelled),
          ),
          { defaultValue: undefined },
        );
        if (answer?.type === HttpEventType.Response) return answer.body as T;
        throw this.errorForReason('cancelled');
      } catch (error) {
        if (error instanceof UploadError) throw error;
        const status = error instanceof HttpErrorResponse ? error.status : 0;
        const refusal = FAILURE_BY_STATUS[status] ?? (status >= 400 && status < 500 ? 'refused' : undefined);
        if (refusal) throw this.errorForReason(refusal);
        const pause = RETRY_DELAYS_MS[attempt];
        if (!pause) throw this.errorForReason('interrupted');
        await this.waitBeforeRetry(pause, cancelled);
      }
    }
  }

  private waitBeforeRetry(milliseconds: number, cancelled: Observable<void>): Promise<void> {
    return new Promise((goOn, stop) => {
      const timer = setTimeout(() => {
        leave.unsubscribe();
        goOn();
      }, milliseconds);
      const leave = cancelled.subscribe(() => {
        clearTimeout(timer);
        leave.unsubscribe();
        stop(this.errorForReason('cancelled'));
      });
    });
  }
}

const FAILURE_BY_STATUS: Record<number, UploadFailure> = { 410: 'ended', 413: 'tooLarge', 415: 'type' };
