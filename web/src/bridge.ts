// The way from the page to the program:
//
//     const folder = await call("get_app_dir");
//     const forget = listen("profile-changed", (uid) => …);
//     const done = channel<UnlockItem>((item) => …);
//     await call("check_media_unlock", { onComplete: done.id });
import type { Channel, Commands, Events, Fault } from "./program.ts";

// What the program puts into its own pages before their scripts run. Messages come in batches.
export interface Shell {
    call(command: string, args: object, id: number): Promise<unknown>;
    hear(listener: (messages: Message[]) => void): void;
}
// An event names the `call` of this page, if any, that the program was working on. It comes before that call's answer.
export type Message = { event: string; payload: unknown; call?: number } | { channel: number; message: unknown };

export type Answer<C extends keyof Commands> = ReturnType<Commands[C]>;
export type Arguments<C extends keyof Commands> = NonNullable<Parameters<Commands[C]>[0]>;

// Why a call was refused or failed. `code` says what failed, and `fault` why, where the program knows it.
export class CallFailure extends Error {
    readonly code?: string;
    readonly operation?: string;
    readonly fault?: Fault;

    constructor(reason: unknown) {
        const { detail, code, operation, fault }: { detail?: string; code?: string; operation?: string; fault?: Fault } =
            typeof reason === "object" && reason !== null ? reason : { detail: String(reason) };
        super(detail ?? JSON.stringify(reason));
        this.code = code;
        this.operation = operation;
        this.fault = fault;
    }
}

let shell: Shell | undefined;
let lastCall = 0;
let nextChannel = 1;
const calls = new Map<number, Promise<unknown>>(); // those under way
const listeners = new Map<string, Set<(payload: never, call?: Promise<unknown>) => void>>();
const channels = new Map<number, (message: never) => void>();

// Once at the page's start; tests connect a shell of their own.
export function connect(to: Shell) {
    shell = to;
    shell.hear((messages) => messages.forEach(deliver));
}

function deliver(message: Message) {
    const hearers = "event" in message ? [...(listeners.get(message.event) ?? [])] : [channels.get(message.channel)];
    const content = "event" in message ? message.payload : message.message;
    const call = "event" in message && message.call ? calls.get(message.call) : undefined;
    for (const hear of hearers) {
        try {
            hear?.(content as never, call);
        } catch (error) {
            console.error(error); // one bad listener must not keep the others from hearing
        }
    }
}

// The program refuses one of these while another, or a change of the settings, is under way. Here they wait instead.
const updates: ReadonlySet<string> = new Set<keyof Commands>([
    "apply_dns_config", "change_brask_core", "continue_with_sidecar", "enhance_profiles", "patch_brask_config",
    "patch_profiles_config", "restart_core", "save_proxy_ports", "update_proxy_chain_config_in_runtime",
]);
let lastUpdate: Promise<unknown> = Promise.resolve();

export function afterUpdates<T>(update: () => Promise<T>): Promise<T> {
    const result = lastUpdate.then(update);
    lastUpdate = result.catch(() => {});
    return result;
}

// Rejects with a CallFailure.
export const call = <C extends keyof Commands>(command: C, ...args: Parameters<Commands[C]>): Promise<ReturnType<Commands[C]>> =>
    updates.has(command) ? afterUpdates(() => send(command, args)) : send(command, args);

async function send<C extends keyof Commands>(command: C, args: Parameters<Commands[C]>): Promise<ReturnType<Commands[C]>> {
    if (!shell) throw new CallFailure("This page is not connected to the program.");
    const id = ++lastCall;
    try {
        const [named = {}] = args as [object?];
        const answer = shell.call(command, named, id);
        calls.set(id, answer);
        return (await answer) as ReturnType<Commands[C]>;
    } catch (reason) {
        throw new CallFailure(reason);
    } finally {
        calls.delete(id);
    }
}

// `hear` also gets the answer to come of the call that the event belongs to. Gives back a function that ends the listening.
export function listen<E extends keyof Events>(event: E, hear: (payload: Events[E], call?: Promise<unknown>) => void): () => void {
    const hearers = listeners.get(event) ?? new Set();
    listeners.set(event, hearers.add(hear));
    return () => void hearers.delete(hear);
}

// A way for a command to send messages while it runs, and after. Its `id` is the command's argument.
export function channel<T>(hear: (message: T) => void): { id: Channel<T>; close(): void } {
    const number = nextChannel++;
    channels.set(number, hear);
    return { id: `__CHANNEL__:${number}`, close: () => void channels.delete(number) };
}
