// An S7 PLC for tests: s7_server.js PORT INNER_PORT [ADDRESS]. It has inputs (I), outputs (O), flags (M) and the data block 1 (D), says
// "ready" when it serves, and "clock" when its clock is set. Lines on its input: "set AREA ADDRESS HEX" changes bytes,
// "get AREA ADDRESS LENGTH" answers with them, and "requests" with the number of requests since the last time.
const net = require("net");
const readline = require("readline");
const { S7Server } = require("node-snap7");

const server = new S7Server();
const areas = { I: [server.srvAreaPE], O: [server.srvAreaPA], M: [server.srvAreaMK], D: [server.srvAreaDB, 1] };
for (const area of Object.values(areas)) server.RegisterArea(...area, Buffer.alloc(2000));

let requests = 0;
server.on("event", ({ EvtCode }) => {
    if (EvtCode === server.evcClock) console.log("clock");
});

const commands = {
    set(area, address, hex) {
        const content = server.GetArea(...areas[area]);
        content.write(hex, Number(address), "hex");
        server.SetArea(...areas[area], content);
        return "done";
    },
    get: (area, address, length) =>
        server.GetArea(...areas[area]).toString("hex", Number(address), Number(address) + Number(length)),
    requests() {
        const count = requests;
        requests = 0;
        return count;
    },
};
readline.createInterface({ input: process.stdin }).on("line", (line) => {
    const [name, ...rest] = line.split(" ");
    console.log(`= ${commands[name](...rest)}`);
});

const [port, innerPort] = process.argv.slice(2).map(Number);
server.SetParam(server.LocalPort, innerPort);
if (!server.StartTo("127.0.0.1")) {
    console.error(server.ErrorText(server.LastError()));
    process.exit(1);
}

// The library does not tell of each request, so they pass through here.
const relay = net.createServer((client) => {
    const plc = net.connect(innerPort, "127.0.0.1");
    const end = () => [client, plc].forEach((socket) => socket.destroy());
    client.on("data", () => ++requests).on("error", end).on("close", end);
    plc.on("error", end).on("close", end);
    client.pipe(plc).pipe(client);
});
relay.listen(port, process.argv[4] || "127.0.0.1", () => console.log("ready"));
