// For tests: a program that answers as the test says.
import { connect, type Message } from "./bridge.ts";

export function program(answer: (command: string, args: Record<string, unknown>, id: number) => unknown) {
    let hear: (messages: Message[]) => void;
    connect({
        call: async (command, args, id) => answer(command, args as Record<string, unknown>, id),
        hear: (listener) => void (hear = listener),
    });
    return { says: (...messages: Message[]) => hear(messages) };
}

// Once all answers have arrived.
export const settled = () => new Promise((done) => setTimeout(done));
