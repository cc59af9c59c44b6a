import { HttpClient, HttpErrorResponse, type HttpEvent, HttpEventType } from '@angular/common/http';
import { inject, Service } from '@angular/core';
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

interface QueuedUpload {
  file: Blob;
  /** The address that the server created for the file. The parts have addresses below it. */
  uploadUrl: string;
  poster: Blob | undefined;
  progress: BehaviorSubject<number>;
  /** Emits when the person cancels the upload. */
  cancelled: Observable<void>;
}

interface UploadRequest {
  method: 'GET' | 'PUT' | 'POST';
  path?: string;
  body?: Blob;
  /** Called with the number of bytes that have been sent. */
  onProgress?: (sentBytes: number) => void;
}

/**
 * Uploads files in the background. A file is read and sent in parts, so a large one doesn't fill the memory, and an
 * interrupted upload continues where it stopped.
 */
@Service()
export class BackgroundUploader {
  private readonly http = inject(HttpClient);
  private readonly language = inject(LanguageService);
  /** Functions that start the waiting uploads. */
  private readonly startQueue: (() => void)[] = [];
  private runningCount = 0;

  /** Uploads a file to the address that the server created for it. `poster` is the preview image of a video. */
  send(file: Blob, uploadUrl: string, { poster }: { poster?: Blob } = {}): BackgroundUpload {
    const progress = new BehaviorSubject(0);
    const cancelled = new Subject<void>();
    const done = this.uploadWhenPossible({ file, uploadUrl, poster, progress, cancelled });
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

  private async uploadWhenPossible(upload: QueuedUpload): Promise<void> {
    const { file, cancelled } = upload;
    const problem = uploadProblem(file.type, file.size, true);
    if (problem) throw this.errorForProblem(problem, file);

    await this.waitForTurn(cancelled);
    try {
      await this.sendMissingParts(upload);
    } finally {
      this.runningCount--;
      const startNext = this.startQueue.shift();
      startNext?.();
    }
  }

  /** Waits until fewer than the allowed number of uploads are running. */
  private async waitForTurn(cancelled: Observable<void>): Promise<void> {
    if (this.runningCount >= MAX_PARALLEL_UPLOADS) {
      await new Promise<void>((resolve, reject) => {
        const cancellation = cancelled.subscribe(() => {
          this.startQueue.splice(this.startQueue.indexOf(start), 1);
          reject(this.errorForReason('cancelled'));
        });
        const start = () => {
          cancellation.unsubscribe();
          resolve();
        };
        this.startQueue.push(start);
      });
    }
    this.runningCount++;
  }

  private async sendMissingParts(upload: QueuedUpload): Promise<void> {
    const { file, poster, progress } = upload;
    const state = await this.sendRequest<{ parts: number[] }>(upload, { method: 'GET' });
    const uploadedParts = new Set(state?.parts);
    if (poster) {
      await this.sendRequest(upload, { method: 'PUT', path: '/poster', body: poster });
    }
    for (let part = 0; part * UPLOAD_CHUNK_BYTES < file.size; part++) {
      const start = part * UPLOAD_CHUNK_BYTES;
      const body = file.slice(start, start + UPLOAD_CHUNK_BYTES);
      const showProgress = (sentBytes: number) => {
        progress.next(Math.min(1, (start + sentBytes) / file.size));
      };
      if (!uploadedParts.has(part)) {
        await this.sendRequest(upload, { method: 'PUT', path: `/${part}`, body, onProgress: showProgress });
      }
      showProgress(body.size);
    }
    // This request tells the server that the file is complete.
    await this.sendRequest(upload, { method: 'POST' });
  }

  /** Sends a request, and repeats it a few times if the connection is interrupted. */
  private async sendRequest<T>(upload: QueuedUpload, request: UploadRequest): Promise<T | undefined> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.sendOnce<T>(upload, request);
      } catch (error) {
        if (error instanceof UploadError) throw error;

        const failure = permanentFailure(error);
        if (failure) throw this.errorForReason(failure);

        const delay = RETRY_DELAYS_MS[attempt];
        if (!delay) throw this.errorForReason('interrupted');

        await this.waitBeforeRetry(delay, upload.cancelled);
      }
    }
  }

  private async sendOnce<T>(
    { uploadUrl, cancelled }: QueuedUpload,
    { method, path = '', body, onProgress }: UploadRequest,
  ): Promise<T> {
    const absoluteUrl = new URL(uploadUrl, Environment.mediaStorage).href;
    const events = this.http.request(method, absoluteUrl + path, {
      body,
      headers: { timeout: String(PART_TIMEOUT_MS) },
      observe: 'events',
      reportUploadProgress: true,
      responseType: method === 'GET' ? 'json' : ('text' as 'json'),
    });
    const reportProgress = (event: HttpEvent<unknown>) => {
      if (event.type === HttpEventType.UploadProgress) {
        onProgress?.(event.loaded);
      }
    };
    const lastEvent = await firstValueFrom(events.pipe(tap(reportProgress), last(), takeUntil(cancelled)), {
      defaultValue: undefined,
    });
    if (lastEvent?.type !== HttpEventType.Response) throw this.errorForReason('cancelled');

    return lastEvent.body as T;
  }

  private waitBeforeRetry(milliseconds: number, cancelled: Observable<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        cancellation.unsubscribe();
        resolve();
      }, milliseconds);
      const cancellation = cancelled.subscribe(() => {
        clearTimeout(timer);
        cancellation.unsubscribe();
        reject(this.errorForReason('cancelled'));
      });
    });
  }
}

const FAILURE_BY_STATUS: Record<number, UploadFailure> = { 410: 'ended', 413: 'tooLarge', 415: 'type' };

/** Why the server refused a part for good, or undefined if another attempt may succeed. */
function permanentFailure(error: unknown): UploadFailure | undefined {
  const status = error instanceof HttpErrorResponse ? error.status : 0;
  const isRefused = status >= 400 && status < 500;
  return FAILURE_BY_STATUS[status] ?? (isRefused ? 'refused' : undefined);
}
