<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>ZELK</title>
<link rel="icon" href="data:,">
<link rel="stylesheet" href="zelk.css">
</head>
<body>
<%
' The first running project. An empty project name in the mark-up below means the same one.
projects = GetProjectField(&H31)
If IsArray(projects) Then SetActiveScriptProject GetProjectField(&H21)(0)
%>
<header>
  <h1>ZELK <span><% If IsArray(projects) Then Response.Write Replace(Replace(projects(0), "&", "&amp;"), "<", "&lt;") %></span></h1>
  <p>$DATE $TIME</p>
</header>
<% If Not IsArray(projects) Then %>
<main><section><h2>No measurement is running</h2><p>This page follows as soon as one starts.</p></section></main>
<% Else %>
<main>
  <section class="trend">
    <h2>The last minute</h2>
    <img class="wide" src="" alt="$TREND;;60;1-4;2" width="860" height="380">
    <img class="narrow" src="" alt="$TREND;;60;1-4;2" width="340" height="260">
  </section>
  <section class="gauge">
    <h2>$CT(1;)</h2>
    <img src="" alt="$ANALOG;;1" width="240" height="240">
    <img src="" alt="$BAR;;1" width="110" height="240">
  </section>
  <section class="values">
    <h2>Values <span>measuring for $TC()</span></h2>
    <ul>
<%
channels = GetProjectChannelCount
If channels > 48 Then channels = 48
For n = 1 To channels
%>
      <li style="border-color: $CO(<%=n%>;)">
        <img src="" alt="$LED;;A<%=n%>;0;50B050" width="16" height="16">
        <span>$CT(<%=n%>;)</span> <b>$CV(<%=n%>;)</b> <i>$CU(<%=n%>;)</i>
      </li>
<% Next %>
    </ul>
  </section>
</main>
<% End If %>
</body>
</html>
