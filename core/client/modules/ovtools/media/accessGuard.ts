/**
 * Checks whether the devices that a call needs may be used, before the call is placed or accepted. It opens no device
 * and shows nothing: the verdict says what is missing, and whether the call can go on without it.
 */
import { CMD } from "../../cmd/cmd.ts";

const status = {
  OK: "ok",
  CANCELLED: "cancelled",
  DENIED: "denied",
  NOT_FOUND: "not_found",
  NOT_SUPPORTED: "not_supported",
  BUSY: "busy",
  UNKNOWN: "unknown",
} as const;
export type AccessStatus = (typeof status)[keyof typeof status];

const device = { MICROPHONE: "microphone", CAMERA: "camera", SCREEN: "screen" } as const;
export type MediaDevice = (typeof device)[keyof typeof device];
/** Devices for which the operating system asks the user. Access to the screen works differently. */
type SystemGuardedDevice = Exclude<MediaDevice, "screen">;

interface GuardOptions {
  /** Whether the call can go on without a missing device. */
  allowPartialMedia: boolean;
  /** Asks the operating system for access to a device. */
  requestSystemAccess: ((device: SystemGuardedDevice) => Promise<boolean>) | undefined;
  /** In milliseconds. */
  systemAccessTimeout: number;
  /** The devices for which the operating system is asked. Default: all. */
  systemAccessDevices: readonly SystemGuardedDevice[] | undefined;
  /** The screen or window that the user has chosen. */
  screenID: string | undefined;
}

export interface DeviceAccessResult {
  device: MediaDevice;
  status: AccessStatus;
  reason: string;
  /** Whether the browser could list its devices. */
  checked: boolean;
}

export interface CallAccessVerdict {
  status: AccessStatus;
  canContinue: boolean;
  callType: number;
  devices: DeviceAccessResult[];
  /** The devices that prevent the call. */
  blocked: MediaDevice[];
}

const deviceKinds: Record<SystemGuardedDevice, MediaDeviceKind> = { microphone: "audioinput", camera: "videoinput" };

/** Maps the names of browser errors to a status and a reason. */
const failures: readonly [names: RegExp, status: AccessStatus, reason: string][] = [
  [/NotAllowedError|PermissionDeniedError|SecurityError/i, status.DENIED, "permission_denied"],
  [
    /NotFoundError|DevicesNotFoundError|OverconstrainedError|ConstraintNotSatisfiedError/i,
    status.NOT_FOUND,
    "device_not_found",
  ],
  [/NotReadableError|TrackStartError/i, status.BUSY, "device_busy"],
  [/NotSupportedError/i, status.NOT_SUPPORTED, "not_supported"],
  [/AbortError/i, status.CANCELLED, "cancelled"],
];

/** The overall status is the first of these that applies to a device. */
const statusPriority = [status.CANCELLED, status.DENIED, status.NOT_SUPPORTED, status.BUSY, status.NOT_FOUND] as const;

export class MediaAccessGuard {
  readonly #options: GuardOptions;
  #isBusy = false;

  constructor(options: Partial<GuardOptions> = {}) {
    this.#options = {
      allowPartialMedia: true,
      requestSystemAccess: undefined,
      systemAccessTimeout: 30_000,
      systemAccessDevices: undefined,
      screenID: undefined,
      ...options,
    };
  }

  getRequiredDevices(callType: number): MediaDevice[] {
    const { VOICE, VIDEO, SHARING } = CMD.callType;
    const needed: Record<number, MediaDevice[]> = {
      [VOICE]: [device.MICROPHONE],
      [VIDEO]: [device.MICROPHONE, device.CAMERA],
      [SHARING]: [device.SCREEN, device.MICROPHONE],
    };
    return needed[callType] ?? [];
  }

  /** Only one check runs at a time. Meanwhile, others return the status "busy". */
  async checkCallAccess(callType: number, more: Partial<GuardOptions> = {}): Promise<CallAccessVerdict> {
    if (this.#isBusy) return { status: status.BUSY, canContinue: false, callType, devices: [], blocked: [] };
    this.#isBusy = true;
    const options = { ...this.#options, ...more };
    try {
      const needed = this.getRequiredDevices(callType);
      return createVerdict(callType, await Promise.all(needed.map((one) => checkDevice(one, options))), options);
    } finally {
      this.#isBusy = false;
    }
  }
}

function preventsCall(found: AccessStatus, { allowPartialMedia }: GuardOptions): boolean {
  if (found === status.NOT_FOUND) return !allowPartialMedia;
  return found !== status.OK && found !== status.UNKNOWN;
}

function createVerdict(callType: number, devices: DeviceAccessResult[], options: GuardOptions): CallAccessVerdict {
  const blocked = devices.filter(({ status }) => preventsCall(status, options)).map(({ device }) => device);
  const overall = statusPriority.find((one) => devices.some(({ status }) => status === one)) ?? status.OK;
  return { status: overall, canContinue: blocked.length === 0, callType, devices, blocked };
}

async function checkDevice(wanted: MediaDevice, options: GuardOptions): Promise<DeviceAccessResult> {
  const result = (status: AccessStatus, reason: string, checked = true) => ({
    device: wanted,
    status,
    reason,
    checked,
  });
  if (wanted === device.SCREEN) {
    return options.screenID ? result(status.OK, "screen_ready") : result(status.CANCELLED, "screen_id_missing");
  }
  try {
    const refusal = await findSystemRefusal(wanted, options);
    if (refusal) return result(status.DENIED, refusal);
    if ((await queryPermission(wanted)) === "denied") return result(status.DENIED, "permission_denied");
    if (!navigator.mediaDevices) return result(status.OK, "enumerate_devices_unavailable", false);
    const present = await navigator.mediaDevices.enumerateDevices();
    return present.some(({ kind }) => kind === deviceKinds[wanted])
      ? result(status.OK, "device_found")
      : result(status.NOT_FOUND, "device_not_found");
  } catch (failure) {
    const { name, message } = failure as Error;
    const [, found = status.UNKNOWN, reason = "unknown_error"] =
      failures.find(([names]) => names.test(name || message)) ?? [];
    return result(found, reason);
  }
}

/** Returns why the operating system denies the device, or undefined if it may be used. */
async function findSystemRefusal(wanted: SystemGuardedDevice, options: GuardOptions): Promise<string | undefined> {
  const { requestSystemAccess, systemAccessDevices = [wanted], systemAccessTimeout } = options;
  if (!requestSystemAccess || !systemAccessDevices.includes(wanted)) return undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<string>((resolve) => {
    timer = setTimeout(resolve, systemAccessTimeout, "system_access_timeout");
  });
  const answer = requestSystemAccess(wanted).then((granted) => (granted ? undefined : "system_access_denied"));
  try {
    return await Promise.race([answer, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** Returns undefined on platforms that can't query the permission. */
async function queryPermission(name: SystemGuardedDevice): Promise<PermissionState | undefined> {
  try {
    return (await navigator.permissions.query({ name })).state;
  } catch {
    return undefined;
  }
}
