// An OPC UA server for tests: opcua_server.js FOLDER PORT [OPTIONS as JSON]. It keeps its keys in the folder, and says
// "ready" when it serves. Each change of a value gives the line "wrote NODE TYPE JSON". The line "set NODE NUMBER" on its
// input changes a number, and "add URI" adds a namespace.
const path = require("path");
const readline = require("readline");
globalThis.crypto ??= require("crypto").webcrypto; // Debian's Node.js 18 does not set it by itself
const opcua = require("node-opcua");

const { DataType, StatusCodes, VariantArrayType } = opcua;
const [folder, port, json] = process.argv.slice(2);
// `tokenPolicies`: those for passwords and certificates, in place of the library's choice. `limit`: of nodes in a request, and of references to a
// folder's nodes in a reply; 0 for none. `endsAtWrite`: a write ends the connection. `namespaces`: further ones; each has
// a node i=1001 with the length of its name.
const options = { values: 3, user: null, securedOnly: false, tokenLifetime: 600000, tokenPolicies: null, limit: 0, endsAtWrite: false, namespaces: [], ...JSON.parse(json || "{}") };

const store = (name) =>
    new opcua.OPCUACertificateManager({ rootFolder: path.join(folder, name), automaticallyAcceptUnknownCertificate: true });

const server = new opcua.OPCUAServer({
    host: "127.0.0.1",
    hostname: "127.0.0.1",
    port: Number(port),
    serverCertificateManager: store("server-keys"),
    userCertificateManager: store("user-keys"),
    allowAnonymous: !options.user,
    defaultSecureTokenLifetime: options.tokenLifetime,
    userManager: { isValidUser: (name, password) => !!options.user && name === options.user[0] && password === options.user[1] },
    ...(options.limit && {
        serverCapabilities: {
            maxBrowseContinuationPoints: 2,
            operationLimits: {
                maxNodesPerRead: options.limit,
                maxNodesPerWrite: options.limit,
                maxNodesPerBrowse: options.limit,
                maxNodesPerTranslateBrowsePathsToNodeIds: options.limit,
            },
        },
    }),
    ...(options.securedOnly && { securityModes: [opcua.MessageSecurityMode.Sign, opcua.MessageSecurityMode.SignAndEncrypt] }),
});

// Of itself, the library leaves the size of a reply to the client.
const browse = server._on_BrowseRequest;
server._on_BrowseRequest = (message, channel) => {
    message.request.requestedMaxReferencesPerNode ||= options.limit;
    browse.call(server, message, channel);
};

if (options.endsAtWrite) server._on_WriteRequest = (message, channel) => channel.abruptlyInterrupt();

function offerTokenPolicies() {
    const tokens = options.tokenPolicies.flatMap((name) =>
        [opcua.UserTokenType.UserName, opcua.UserTokenType.Certificate].map((tokenType) => ({
            policyId: `${name} ${tokenType}`,
            tokenType,
            securityPolicyUri: opcua.SecurityPolicy[name],
        })),
    );
    for (const endpoint of server.endpoints.flatMap((each) => each.endpointDescriptions()))
        endpoint.userIdentityTokens = tokens.map((token) => new opcua.UserTokenPolicy(token));
}

const nodes = [];

const scalars = {
    Boolean: true,
    SByte: -100,
    Byte: 200,
    Int16: -30000,
    UInt16: 60000,
    Int32: -100000,
    UInt32: 4000000000,
    Int64: [0xffffffff, 0xfffffff0], // -16
    UInt64: [1, 0], // 2 to the power of 32
    Float: 1.5,
    Double: -2.25,
    String: "12.5 bar",
    DateTime: new Date("2020-02-03T13:05:30Z"),
    Guid: "72962B91-FA75-4AE6-8D28-B404DC7DAF63",
};

function addNodes(space) {
    const own = space.getOwnNamespace();
    const plant = own.addFolder("ObjectsFolder", { browseName: "Plant" });
    const add = (parent, name, dataType, value, extra = {}) => {
        const isArray = typeof value === "object" && !(value instanceof Date) && !dataType.endsWith("Int64");
        const node = own.addVariable({
            organizedBy: parent,
            browseName: name,
            nodeId: `s=${name}`,
            dataType,
            ...(isArray && { valueRank: 1, arrayDimensions: [0] }),
            value: { dataType: DataType[dataType], value, arrayType: isArray ? VariantArrayType.Array : VariantArrayType.Scalar },
            ...extra,
        });
        nodes.push(node);
        return node;
    };

    const values = own.addFolder(plant, { browseName: "Values" });
    for (let number = 1; number <= options.values; ++number) add(values, `v${number}`, "Double", number + 0.5);

    space.installHistoricalDataNode(own.findNode("s=v1"));

    const types = own.addFolder(plant, { browseName: "Types" });
    for (const [type, value] of Object.entries(scalars)) add(types, type, type, value);
    add(types, "Numbers", "Int32", Int32Array.from([7, 8, 9]));
    add(types, "Reals", "Double", Float64Array.from([0.5, 1.5]));
    add(types, "Texts", "String", ["a", "b"]);
    add(types, "Outage", "String", "NaN");
    add(types, "Lot", "String", "4E500");
    add(types, "Name", "String", "Nancy");
    add(types, "Fixed", "Double", 3, { accessLevel: "CurrentRead", userAccessLevel: "CurrentRead" });
    const range = own.addVariable({ organizedBy: types, browseName: "Structure", nodeId: "s=Structure", dataType: "Range" });
    range.setValueFromSource({ dataType: DataType.ExtensionObject, value: new opcua.Range({ low: 1, high: 2 }) });
    const bad = add(types, "Broken", "Double", 1);
    bad.setValueFromSource({ dataType: DataType.Double, value: 1 }, StatusCodes.BadSensorFailure);
    const uncertain = add(types, "Doubtful", "Double", 1);
    uncertain.setValueFromSource({ dataType: DataType.Double, value: 1 }, StatusCodes.UncertainLastUsableValue);

    const line = own.addFolder(plant, { browseName: "Zeile \u00c4\u03a9" });
    add(line, "Temp", "Double", 21.5);

    // It has other parts beside what it organizes. The server names it as a source of events, and organizes nothing itself.
    const { server: self } = space.rootFolder.objects;
    for (const reference of self.findReferencesEx("Organizes")) if (reference.isForward) self.removeReference(reference);
    const boiler = own.addObject({ organizedBy: plant, notifierOf: self, eventNotifier: 1, browseName: "Boiler" });
    own.addObject({ organizedBy: boiler, browseName: "Zones" });
    add(own.addObject({ componentOf: boiler, browseName: "Pump" }), "Speed", "Double", 1450);
    const feeds = own.addReferenceType({ browseName: "Feeds", inverseName: "FedBy", subtypeOf: "HierarchicalReferences" });
    boiler.addReference({ referenceType: feeds.nodeId, nodeId: own.addObject({ browseName: "Burner" }).nodeId });

    const addNamespace = (uri) =>
        space.registerNamespace(uri).addVariable({
            organizedBy: plant,
            browseName: "Length",
            nodeId: "i=1001",
            dataType: "Double",
            value: { dataType: DataType.Double, value: uri.length },
        });
    options.namespaces.forEach(addNamespace);

    readline.createInterface({ input: process.stdin }).on("line", (command) => {
        const [verb, name, number] = command.split(" ");
        if (verb === "add") {
            addNamespace(name);
            return console.log("wrote", name);
        }
        own.findNode(`s=${name}`).setValueFromSource({ dataType: DataType.Double, value: Number(number) });
    });
}

async function run() {
    await server.initialize();
    addNodes(server.engine.addressSpace);
    for (const node of nodes)
        node.on("value_changed", ({ value }) =>
            console.log("wrote", node.browseName.name, DataType[value.dataType], JSON.stringify(value.value)));
    if (options.tokenPolicies) offerTokenPolicies();
    await server.start();
    console.log("ready");
}

process.on("SIGTERM", async () => {
    await server.shutdown(0);
    process.exit(0);
});
run().catch((error) => {
    console.error(error);
    process.exit(1);
});
