/** Logs ICE candidates and candidate pairs in the format that `webrtcLogAnalyzer.ts` reads. */

/** Returns text such as "[host/udp] 10.0.0.5:50000 — candidate:…". */
export function candidateLine({ candidate = "" }: RTCIceCandidateInit): string {
  const words = candidate.split(" ");
  const type = words[words.indexOf("typ") + 1] || "?";
  const [, , transport = "?", , address = "?", port = "?"] = words;
  return `[${type}/${transport}] ${address}:${port} — ${candidate}`;
}

interface CandidateStats extends RTCStats {
  candidateType?: string;
  protocol?: string;
  address?: string;
  port?: number;
}

export async function logSelectedPair(connection: RTCPeerConnection): Promise<void> {
  const stats = await statsOf(connection);
  const side = (id: string) => {
    const candidate = stats.get(id) as CandidateStats | undefined;
    return candidate ? `${id}/${candidate.candidateType ?? "?"}/${candidate.protocol ?? "?"}` : id;
  };
  // The called side uses a pair before it is nominated.
  const selected = [...stats.values()].map((entry) => (entry as RTCTransportStats).selectedCandidatePairId);
  for (const pair of pairsOf(stats)) {
    if (!pair.nominated && !selected.includes(pair.id)) continue;
    const { localCandidateId, remoteCandidateId, state, currentRoundTripTime } = pair;
    console.log(
      `SELECTED PAIR: local=${side(localCandidateId)} remote=${side(remoteCandidateId)} state=${state} rtt=${currentRoundTripTime}`,
    );
  }
}

export async function logFailedPairs(connection: RTCPeerConnection): Promise<void> {
  const stats = await statsOf(connection);
  for (const { state, localCandidateId, remoteCandidateId, nominated } of pairsOf(stats)) {
    console.log(`FAILED PAIR [${state}] local=${localCandidateId} remote=${remoteCandidateId} nominated=${nominated}`);
  }
  for (const [, entry] of stats) {
    if (!entry.type.endsWith("-candidate")) continue;
    const { candidateType, protocol, address, port } = entry as CandidateStats;
    console.log(`CAND ${entry.type}: ${candidateType}/${protocol} ${address}:${port}`);
  }
}

function pairsOf(stats: Map<string, RTCStats>): RTCIceCandidatePairStats[] {
  return [...stats.values()].filter(({ type }) => type === "candidate-pair") as RTCIceCandidatePairStats[];
}

/** Returns an empty map if the connection has just been closed. */
async function statsOf(connection: RTCPeerConnection): Promise<Map<string, RTCStats>> {
  try {
    return new Map(await connection.getStats());
  } catch {
    return new Map();
  }
}
