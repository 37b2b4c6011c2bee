/** Two rising tones, made on the spot. */

/** Hertz, and the seconds at which a tone begins and ends. */
const TONES = [
  [880, 0, 0.18],
  [1174.66, 0.18, 0.4],
] as const;

/** An exponential ramp can neither begin nor end at zero. */
const SILENT = 0.0001;
const LOUDEST = 0.08;
const CLOSE_AFTER_MS = 500;
/** A browser that allows no sound before the user's first click neither resumes nor refuses. */
const RESUME_TIMEOUT_MS = 1000;

/** Resolves once the tones are scheduled, or when there is no sound to be had. */
export async function playChime(): Promise<void> {
  let context: AudioContext | undefined;
  // A context that can't be closed has nothing to let go of.
  const close = () => context?.close().catch(() => {});
  try {
    context = new AudioContext();
    if (context.state === 'suspended') await resume(context);
    scheduleTones(context);
    setTimeout(close, CLOSE_AFTER_MS);
  } catch (error) {
    console.warn('[NOTICE] Could not play the chime:', error);
    void close();
  }
}

function resume(context: AudioContext): Promise<void> {
  return new Promise((resolve, reject) => {
    context.resume().then(resolve, reject);
    setTimeout(() => reject(new Error('Sound is not allowed yet')), RESUME_TIMEOUT_MS);
  });
}

function scheduleTones(context: AudioContext): void {
  const now = context.currentTime;
  const volume = context.createGain();
  volume.gain.setValueAtTime(SILENT, now);
  volume.gain.exponentialRampToValueAtTime(LOUDEST, now + 0.01);
  volume.gain.exponentialRampToValueAtTime(SILENT, now + 0.4);
  volume.connect(context.destination);
  for (const [hertz, begin, end] of TONES) {
    const tone = context.createOscillator();
    tone.frequency.value = hertz;
    tone.connect(volume);
    tone.start(now + begin);
    tone.stop(now + end);
  }
}
