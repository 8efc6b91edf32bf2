/** Combines several streams into one: mixes their sound, and shows their video side by side. */

const size = { width: 640, height: 480 };
const frameRate = 19;

export class StreamMixer {
  readonly output: MediaStream;
  readonly #streams: readonly MediaStream[];
  readonly #context = new AudioContext();
  readonly #sound = this.#context.createMediaStreamDestination();
  #sources: MediaStreamAudioSourceNode[] = [];
  #painting: ReturnType<typeof setInterval> | undefined;
  #videos: HTMLVideoElement[] = [];

  constructor(streams: readonly MediaStream[], hasPictures: boolean) {
    this.#streams = streams;
    this.output = new MediaStream(this.#sound.stream.getAudioTracks());
    this.connect();
    if (hasPictures) this.#paint();
  }

  /** Call this again when the microphone of a stream has changed. */
  connect(): void {
    for (const source of this.#sources) source.disconnect();
    const withSound = this.#streams.filter((stream) => stream.getAudioTracks().length);
    this.#sources = withSound.map((stream) => {
      const source = this.#context.createMediaStreamSource(new MediaStream(stream.getAudioTracks()));
      source.connect(this.#sound);
      return source;
    });
  }

  close(): void {
    clearInterval(this.#painting);
    for (const video of this.#videos) video.srcObject = null;
    for (const track of this.output.getTracks()) track.stop();
    void this.#context.close();
  }

  #paint(): void {
    const canvas = Object.assign(document.createElement("canvas"), size);
    const context = canvas.getContext("2d");
    this.#videos = this.#streams.map((stream) => {
      const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true });
      void video.play().catch(() => {}); // one without pictures has nothing to play
      return video;
    });
    // Drawn by a timer, because a hidden window gets no animation frames.
    this.#painting = setInterval(() => {
      const seen = this.#videos.filter(({ videoWidth }) => videoWidth);
      const columns = Math.ceil(Math.sqrt(seen.length));
      const [width, height] = [size.width / columns, size.height / Math.ceil(seen.length / columns)];
      context?.clearRect(0, 0, size.width, size.height);
      for (const [index, video] of seen.entries()) {
        const scale = Math.min(width / video.videoWidth, height / video.videoHeight);
        const [wide, high] = [video.videoWidth * scale, video.videoHeight * scale];
        const left = (index % columns) * width + (width - wide) / 2;
        const top = Math.floor(index / columns) * height + (height - high) / 2;
        context?.drawImage(video, left, top, wide, high);
      }
    }, 1000 / frameRate);
    for (const track of canvas.captureStream(frameRate).getTracks()) this.output.addTrack(track);
  }
}
