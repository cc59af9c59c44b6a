/**
 * The formats for a video, with the best one first. If "video/mp4" doesn't name a codec, some browsers choose one with
 * which the file stays empty on a busy device.
 */
const VIDEO_TYPES = ['video/mp4;codecs=avc1', 'video/webm', 'video/mp4'];

/** Records a video from a camera or a canvas. */
export class VideoRecorder {
  private readonly recorder: MediaRecorder;
  private readonly file: Promise<File>;

  /** Starts to record. Returns undefined if the device can't. */
  static start(stream: MediaStream, name: string): VideoRecorder | undefined {
    const canRecord = typeof MediaRecorder !== 'undefined';
    return canRecord ? new VideoRecorder(stream, name) : undefined;
  }

  private constructor(stream: MediaStream, name: string) {
    const mimeType = VIDEO_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
    const recorder = new MediaRecorder(stream, { mimeType });
    this.recorder = recorder;
    const recordedParts: Blob[] = [];
    recorder.addEventListener('dataavailable', ({ data }) => recordedParts.push(data));
    this.file = new Promise<File>((resolve) => {
      recorder.addEventListener('stop', () => {
        const [type = 'video/mp4'] = recorder.mimeType.split(';');
        const [, fileExtension] = type.split('/');
        resolve(new File(recordedParts, `${name}.${fileExtension}`, { type }));
      });
    });
    recorder.start();
  }

  /** Ends the recording and returns the video. */
  async stop(): Promise<File> {
    if (this.recorder.state === 'recording') {
      this.recorder.stop();
    }
    return this.file;
  }
}
